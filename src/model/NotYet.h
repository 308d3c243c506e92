#pragma once

class Model;

// Until there is a room for navigation: the view doesn't turn black in between.
void LeaveWarehouseWithoutFading(Model& model, float after_seconds);
