import koffi from 'koffi'

// A window may vanish while it pastes. The library's own answer to that would end the process.
koffi.proto('int XErrorHandler(void *display, void *event)')
const ignore = () => 0
koffi.load('libX11.so.6').func('void *XSetErrorHandler(void *handler)')(
  koffi.register(ignore, koffi.pointer('XErrorHandler')),
)
