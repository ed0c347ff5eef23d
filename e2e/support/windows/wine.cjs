// Windows can keep a connection alive, and Wine refuses to.
require('node:net').Socket.prototype.setKeepAlive = function () {
  return this
}
