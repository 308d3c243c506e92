#pragma once
// Writes the payload of "setentities" and "addentities" as the desktop does. Points are given in
// metres with Y up.

#include <cstring>
#include <string_view>
#include <vector>

#include "core/Matrix4x4d.h"
#include "wire/QCommand.h"
#include "wire/QEntity.h"

class EntityStream {
public:
    EntityStream& Edge(int id, const Vector3d& a, const Vector3d& b, int flags = 0,
                       std::vector<double> rest = {})
    {
        return Entity(QEntity::T_EDGE | flags, id, Points({a, b}) + std::move(rest));
    }
    EntityStream& Face(int id, const Vector3d& normal, std::vector<std::vector<double>> loops,
                       int front = -1, int back = -1, std::vector<double> rest = {})
    {
        Doubles body{normal.x, normal.z, normal.y, double(front), double(back)};
        for (size_t i = 0; i < loops.size(); i++) {
            body = body + loops[i];
            body.push_back(i + 1 < loops.size() ? 0.5 : 0.0);
        }
        return Entity(QEntity::T_FACE, id, body + std::move(rest));
    }
    // A square of that size with one corner at the origin: edges first_id to first_id + 3, then the
    // face.
    EntityStream& Square(double size = 1, int first_id = 1, int front = -1)
    {
        return Polygon({{0, 0, 0}, {size, 0, 0}, {size, 0, size}, {0, 0, size}}, {0, 1, 0},
                       first_id, front);
    }
    EntityStream& Polygon(std::vector<Vector3d> corners, const Vector3d& normal, int first_id = 1,
                          int front = -1)
    {
        std::vector<double> loop;
        for (size_t i = 0; i < corners.size(); i++) {
            Edge(first_id + int(i), corners[i], corners[(i + 1) % corners.size()]);
            loop.push_back(first_id + double(i));
        }
        return Face(first_id + int(corners.size()), normal, {loop}, front);
    }
    EntityStream& Group(int id, int definition, const Vector3d& at = {}, int flags = 0,
                        std::vector<double> rest = {})
    {
        return Group(id, definition, Matrix4x4d::GetTranslationMatrix(at), flags, std::move(rest));
    }
    EntityStream& Group(int id, int definition, const Matrix4x4d& placement, int flags = 0,
                        std::vector<double> rest = {})
    {
        return Entity(QEntity::T_GROUP | flags, id,
                      Doubles{double(definition), -1} + Matrix(placement) + std::move(rest));
    }
    EntityStream& Image(int id, int material, const Vector3d& at = {})
    {
        return Entity(QEntity::T_IMAGE, id,
                      Doubles{double(material)} + Matrix(Matrix4x4d::GetTranslationMatrix(at)));
    }
    EntityStream& Polyline(int id, int count, std::vector<Vector3d> points)
    {
        return Entity(QEntity::T_POLYLINE, id, Doubles{double(count)} + Points(points));
    }
    // Every three corners are a triangle. Edges are drawn.
    EntityStream& Mesh(int id, const std::vector<std::array<double, 3>>& corners)
    {
        // 'P' 24, 'E' 1, and a field that nobody knows.
        std::vector<uint8_t> mesh{'P', 24, 'E', 1, 'X', 2, 0};
        auto add = [&](auto value) {
            const auto* first = reinterpret_cast<const uint8_t*>(&value);
            mesh.insert(mesh.end(), first, first + sizeof value);
        };
        add(int32_t(corners.size()));
        for (auto& corner : corners) {
            add(corner);
            add(uint8_t{1});
            add(uint16_t{0xFFFF});
        }
        add(int32_t{-1});
        add(int32_t{-1});
        mesh.resize((mesh.size() + 7) / 8 * 8);
        std::vector<double> body(mesh.size() / 8);
        std::memcpy(body.data(), mesh.data(), mesh.size());
        return Entity(QEntity::T_MESH, id, body);
    }
    EntityStream& Text(int id, const Vector3d& at, std::vector<double> characters, int flags = 0)
    {
        return Entity(QEntity::T_TEXT | flags, id,
                      Points({at, at}) + Doubles{double(characters.size())} + characters);
    }
    EntityStream& Entity(int flags, int id, const std::vector<double>& body)
    {
        Add(double((body.size() + 2) * 1024 + flags));
        Add(id);
        for (double value : body)
            Add(value);
        return *this;
    }
    // n × n squares that share their edges.
    static EntityStream Grid(int n)
    {
        EntityStream stream;
        stream.bytes.reserve(size_t(n) * n * 230);
        auto along_x = [&](int x, int z) { return 1 + z * n + x; };
        auto along_z = [&](int x, int z) { return 1 + n * (n + 1) + x * n + z; };
        for (int z = 0; z <= n; z++)
            for (int x = 0; x < n; x++)
                stream.Edge(along_x(x, z), {double(x), 0, double(z)}, {x + 1.0, 0, double(z)});
        for (int x = 0; x <= n; x++)
            for (int z = 0; z < n; z++)
                stream.Edge(along_z(x, z), {double(x), 0, double(z)}, {double(x), 0, z + 1.0});
        const int first_face = along_z(n, n);
        for (int z = 0; z < n; z++)
            for (int x = 0; x < n; x++)
                stream.Face(first_face + z * n + x, {0, 1, 0},
                            {{double(along_x(x, z)), double(along_z(x + 1, z)),
                              -double(along_x(x, z + 1)), -double(along_z(x, z))}});
        return stream;
    }
    // What begins the payload of "addentities".
    EntityStream& Removing(std::vector<double> ids)
    {
        Add(double(ids.size()));
        for (double id : ids)
            Add(id);
        return *this;
    }
    EntityStream& Add(double value)
    {
        const auto* first = reinterpret_cast<const uint8_t*>(&value);
        bytes.insert(bytes.end(), first, first + sizeof value);
        return *this;
    }

    operator RawBytes() const { return RawBytes(bytes); }
    RawBytes Cut(size_t length) const
    {
        return RawBytes(std::span(bytes).first(std::min(length, bytes.size())));
    }
    std::vector<uint8_t> bytes;

private:
    struct Doubles : std::vector<double> {
        using std::vector<double>::vector;
        Doubles operator+(const std::vector<double>& more) const
        {
            Doubles all = *this;
            all.insert(all.end(), more.begin(), more.end());
            return all;
        }
    };
    static Doubles Points(const std::vector<Vector3d>& points)
    {
        Doubles inches;
        for (auto& p : points)
            for (double value : {p.x, p.z, p.y})
                inches.push_back(value / QCommand::SCALE);
        return inches;
    }
    static Doubles Matrix(const Matrix4x4d& placement)
    {
        Doubles values(16);
        for (int i = 0; i < 4; i++)
            for (int j = 0; j < 4; j++)
                values[QCommand::MATRIX_INDEX[4 * i + j]] =
                    j == 3 && i < 3 ? placement(i, j) / QCommand::SCALE : placement(i, j);
        return values;
    }
};
