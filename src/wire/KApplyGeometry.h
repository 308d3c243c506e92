#pragma once
// The record that closes every list of edits and names the undo step. Its static helpers are the
// only way out of the system's metres with Y up into the desktop's inches with Z up.

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "core/Matrix4x4d.h"
#include "core/Vector3d.h"
#include "engine/scene/Object.h"
#include "engine/scene/Value.h"
#include "wire/KBase.h"

struct KApplyGeometry : KBase {
    std::string cmd = "apply";
    std::string op_name; // the undo step
    int selected = 0;    // 1: the result stays selected on the desktop

    //     ExecuteOp::ExecuteOperations(nat, {edge, KApplyGeometry::Named("Line")});
    static std::shared_ptr<KApplyGeometry> Named(std::string op_name);
    std::shared_ptr<KApplyGeometry> KeepSelected() const; // a new record

    // The small icon that stands for the step in the history: tools set theirs when they start.
    // Main thread.
    static void SetIcon(const std::string& op_name, engine::Ref<engine::Object> icon);
    static bool TryGetUndoOpnameIcon(const std::string& op_name,
                                     engine::Ref<engine::Object>& smaller_icon);

    static constexpr double RSCALE = 39.37007874015748; // inches in a metre

    // As they are, at an offset; then a point, converted.
    static void CopyVec3(std::span<const double, 3> source, std::vector<double>& target,
                         size_t target_base);
    static void CopyVec3(const Vector3d& point, std::vector<double>& target, size_t target_base);
    static void AppendDirection(const Vector3d& direction, std::vector<double>& target);
    static std::vector<double> Vec3a(const Vector3d& point);
    static std::vector<float> Vec3a(engine::Vector3 point);
    static std::vector<double> Vec3a(const std::vector<Vector3d>& v_list); // one flat list
    static double Scale(double input) { return input * RSCALE; }
    static std::vector<double> Matrix16a(const Matrix4x4d& matrix);
    static std::vector<float> Matrix16a(const engine::Matrix4x4& matrix);
    static void Matrix16a(const engine::Matrix4x4& matrix, std::span<float, 16> result);
    static uint32_t ColRGB(engine::Color c); // red | green << 8 | blue << 16, without alpha
};
BOOST_DESCRIBE_STRUCT(KApplyGeometry, (KBase), (cmd, op_name, selected))
