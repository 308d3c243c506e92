#pragma once
// Where the model that is shown came from. The callbacks of its geometry thread share this with the
// hub, so that a new connection can take the model over.

#include <memory>

#include "core/Published.h"
#include "link/LocalThreadConnection.h"
#include "link/NetworkConn.h"

struct NetworkConn::ModelSource {
    Published<std::shared_ptr<LocalThreadConnection>> conn; // none: a local file, or a lost link
};
