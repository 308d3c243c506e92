#pragma once
// The number of each overlay template. Other headsets and recordings know the templates by it: a
// number never changes and is never given again. From 1024 to 999,999. New ones come at the end of
// their room's, since numbers count on.
//
// Each room numbers its own:
//     drawing   1100-1149    navigation 1400-1449    cloud      1520-1569
//     selecting 1160-1199    notes      1450-1499    painting   1570-1599
//     transform 1300-1399    settings   1500-1519    dyncomp    1600-1619    pointcloud 1620-1629

enum OverlayId {
    OV_EMPTY_MESH = 1024,
    OV_EDGES,
    OV_THICK_EDGES,
    OV_CYLINDERS,
    OV_FACES,
    OV_SELECTED_FACES,
    OV_CYLINDER,
    OV_TEXT_HINT,
    OV_SNAP_DISTANCE,
    OV_SMALL_SPHERE,
    OV_VERY_SMALL_SPHERE,
    OV_TINY_SPHERE,
    OV_INPUT_POINT,
    OV_TAPE_MEASURE_POINT,
    OV_CROSS,
    OV_CROSS_TRANSPARENT,
    OV_CANNOT_USE,
    OV_LOCK,
    OV_LOCK_UNLOCKED,
    OV_LOCK_RED,
    OV_LOCK_RED_UNLOCKED,
    OV_RULER = 1060,     // two of them
    OV_SNAP_ICON = 1070, // seven, by kind
    OV_SNAP_ICON_IN_GROUP = 1080,
    OV_GROUP_FRAMES = 1090, // groups, components
    OV_LINE_TOOL = 1100,
    OV_LINE_TOOL_ACTIVE,
    OV_PUSH_PULL_TOOL,
    OV_PUSH_PULL_ON_FACE,
    OV_RECTANGLE_TOOL,
    OV_RECTANGLE_TWO_STEPS,
    OV_ERASER_TOOL,
    OV_HIDE,
    OV_CIRCLE_TOOL,
    OV_POLYGON_TOOL,
    OV_FREEHAND_TOOL,
    OV_ARC_TOOL,
    OV_ARC_END,
    OV_ARC_MIDDLE,
    OV_OFFSET_TOOL,
    OV_BOX_TOOL,
    OV_BOX_THREE_STEPS,
    OV_EXTRUDE_TOOL,
    OV_DRAPE_TOOL,
    OV_COPY_ALONG_TOOL,
    OV_ACROSS_TUBE,
    OV_EMPTY_HAND = 1150,  // a tool without a pointer
    OV_SELECT_TOOL = 1160, // selecting, up to 1199
    OV_SELECT_ADD,
    OV_SELECT_REMOVE,
    OV_SELECT_CLEAR,
    OV_SELECT_AGAIN,
    OV_SELECT_BOX_START,
    OV_LASER_ADD,
    OV_LASER_REMOVE,
    OV_UNDO,
    OV_REDO,
    OV_SAVE,
    OV_COMPONENTS,
    OV_MAIN_MENU,
    OV_EXPLODE,
    OV_MAKE_GROUP,
    OV_MAKE_COMPONENT,
    OV_INTERSECT,
    OV_TOOLBOX_ICON = 1200, // up to 60, by their places in the toolbox

    OV_MOVE_TOOL = 1300,
    OV_COPY_TOOL,
    OV_OTHER_HAND_TURNS,
    OV_OTHER_HAND_SCALES,
    OV_MOVE_FREEHAND_TOOL,
    OV_AXES_TOOL,
    OV_COPY_FREEHAND_TOOL,
    OV_AXES_HANDLE, // red, green, blue, the origin
    OV_FIXING_MOVES = 1311,
    OV_FIXING_TURNS_HERE,
    OV_FIXING_TURNS,
    OV_ROTATE_TOOL = 1350,
    OV_ROTATE_COPY,
    OV_TURN_BEGINS,
    OV_TURN_BEGINS_COPY,
    OV_TURN_BEGINS_NOWHERE,
    OV_SCALE_TOOL,
    OV_SCALE_HANDLE,
    OV_SCALE_HANDLE_IN_USE,
    OV_SCULPT_TOOL,

    OV_STAND_HERE = 1400,
    OV_NOT_HERE,
    OV_THIS_MOVES,
    OV_TELEPORT_RING,
    OV_OPEN_HAND,
    OV_TELEPORT_SETTINGS,
    OV_PHOTO_FRAME,
    OV_PHOTO_CAMERA,
    OV_SCALE_LABEL,

    OV_SECTION_PLANE_TOOL = 1450, // notes, up to 1499
    OV_SECTION_PLANE_MOVING,
    OV_SECTION_PLANE,
    OV_SECTION_PLANE_SELECTED,
    OV_NOTE_TOOL,
    OV_NOTE_ERASER,
    OV_NOTE_STRAIGHT,
    OV_TAPE_MEASURE_TOOL,
    OV_GUIDE_MOVING,
    OV_GUIDE_REMOVING,
    OV_TEXT_TOOL,
    OV_TEXT_EDIT,
    OV_TEXT_MOVE,
    OV_LABEL_EDGES,                      // four, by how a label is highlighted
    OV_LOUDSPEAKER = OV_LABEL_EDGES + 4, // two
    OV_SUN_OUTGOING = 1500,              // settings
    OV_SUN_INCOMING,
    OV_NEW_SCENE,
    OV_WAREHOUSE_BOX = 1560, // pages of the cloud
    OV_BUCKET = 1570,        // painting; the spheres of the quick palette keep 0
    OV_BUCKET_WITH_ARROW,
    OV_MATERIALS,
    OV_PIN_MOVE,
    OV_PIN_TURN,
    OV_PIN_SKEW,
    OV_ANIMATION_TOOL = 1600,
    OV_ANIMATION_MOVES,
    OV_ANIMATION_TURNS,
    OV_POINT_CLOUD_ICON = 1620, // pointcloud, up to 1629
    OV_HIDE_POINTS,
    OV_HIDING_POINTS,

    OV_HEADSET = 1520, // of other people, and what they hold
    OV_CONTROLLER,
    OV_CONTROLLER_LEFT,
    OV_CONTROLLER_RIGHT,
    OV_TELEPORT_BEAM,
    OV_HAND_LEFT,
    OV_HAND_RIGHT,
    OV_GEOMETRY, // in old recordings
};
