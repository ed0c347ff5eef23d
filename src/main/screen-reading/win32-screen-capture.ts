import { causeOf } from '../../shared/errors.ts'
import type { Rectangle } from '../../shared/popups/placement.ts'
import { type ForeignFunctions, loadForeignFunctions } from '../system/foreign-functions.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('win32-screen-capture')

/** Larger than any display: a request beyond it is a mistake. */
const MAX_DIMENSION = 16_384
const BITMAP_INFO_HEADER_SIZE = 40
const BI_RGB = 0
const DIB_RGB_COLORS = 0
const SRCCOPY = 0x00cc0020
/** Takes layered windows along. */
const CAPTUREBLT = 0x40000000

interface RegionPixels {
  /** Rows from the top, four bytes a pixel, all opaque. */
  bgra: Buffer
  width: number
  height: number
}

export type ScreenFunctions = ReturnType<typeof bind>
let api: ScreenFunctions | null | undefined

/** Reads a part of the screen, given in physical pixels. Null off Windows and on any failure. */
export function captureScreenRegion(rect: Rectangle, functions = loadApi()): RegionPixels | null {
  if (!functions) return null
  const width = Math.round(rect.width)
  const height = Math.round(rect.height)
  if (Math.min(width, height) < 1 || Math.max(width, height) > MAX_DIMENSION) return null

  let screen: Handle = null
  let memory: Handle = null
  let bitmap: Handle = null
  try {
    screen = functions.getDc(null)
    if (!screen) return null
    memory = functions.createCompatibleDc(screen)
    // Compatible with the screen: a fresh memory context has one colour only.
    if (memory) bitmap = functions.createCompatibleBitmap(screen, width, height)
    if (!memory || !bitmap) return null

    const previous = functions.selectObject(memory, bitmap)
    const [x, y] = [Math.round(rect.x), Math.round(rect.y)]
    const isCopied = functions.bitBlt(memory, 0, 0, width, height, screen, x, y, SRCCOPY | CAPTUREBLT)
    // A bitmap that is still selected can neither be read nor deleted.
    functions.selectObject(memory, previous)
    if (!isCopied) return null

    const bgra = Buffer.alloc(width * height * 4)
    const header = {
      biSize: BITMAP_INFO_HEADER_SIZE,
      biWidth: width,
      // Negative: the first row is the top one.
      biHeight: -height,
      biPlanes: 1,
      biBitCount: 32,
      biCompression: BI_RGB,
      biSizeImage: 0,
      biXPelsPerMeter: 0,
      biYPelsPerMeter: 0,
      biClrUsed: 0,
      biClrImportant: 0,
    }
    if (functions.getDiBits(memory, bitmap, 0, height, bgra, header, DIB_RGB_COLORS) !== height) return null
    for (let alpha = 3; alpha < bgra.length; alpha += 4) bgra[alpha] = 255
    return { bgra, width, height }
  } catch (thrown) {
    log.warn(`GDI 화면 캡처 실패: ${causeOf(thrown)}`)
    return null
  } finally {
    if (bitmap) functions.deleteObject(bitmap)
    if (memory) functions.deleteDc(memory)
    if (screen) functions.releaseDc(null, screen)
  }
}

/** Null off Windows, and for the rest of the run once the binding has failed. */
function loadApi(): ScreenFunctions | null {
  if (api !== undefined) return api
  api = null
  if (process.platform !== 'win32') return null
  try {
    api = bind(loadForeignFunctions())
  } catch (thrown) {
    log.warn(`GDI 경로를 쓸 수 없어 셸의 화면 캡처로 대신합니다 (${causeOf(thrown)})`)
  }
  return api
}

type Handle = unknown

function bind(foreign: ForeignFunctions) {
  const user32 = foreign.load('user32.dll')
  const gdi32 = foreign.load('gdi32.dll')
  const header = foreign.struct('VYRA_BITMAPINFOHEADER', {
    biSize: 'uint32_t',
    biWidth: 'int32_t',
    biHeight: 'int32_t',
    biPlanes: 'uint16_t',
    biBitCount: 'uint16_t',
    biCompression: 'uint32_t',
    biSizeImage: 'uint32_t',
    biXPelsPerMeter: 'int32_t',
    biYPelsPerMeter: 'int32_t',
    biClrUsed: 'uint32_t',
    biClrImportant: 'uint32_t',
  })
  const inOutHeader = foreign.inout(foreign.pointer(header))
  return {
    getDc: user32.func('void * __stdcall GetDC(void *window)') as (window: Handle) => Handle,
    releaseDc: user32.func('int __stdcall ReleaseDC(void *window, void *context)') as (
      window: Handle,
      context: Handle,
    ) => number,
    createCompatibleDc: gdi32.func('void * __stdcall CreateCompatibleDC(void *context)') as (context: Handle) => Handle,
    createCompatibleBitmap: gdi32.func(
      'void * __stdcall CreateCompatibleBitmap(void *context, int width, int height)',
    ) as (context: Handle, width: number, height: number) => Handle,
    selectObject: gdi32.func('void * __stdcall SelectObject(void *context, void *object)') as (
      context: Handle,
      object: Handle,
    ) => Handle,
    bitBlt: gdi32.func(
      'int __stdcall BitBlt(void *target, int x, int y, int width, int height, void *source, int sourceX, int sourceY, uint32_t operation)',
    ) as (...values: unknown[]) => number,
    getDiBits: gdi32.func('__stdcall', 'GetDIBits', 'int', [
      'void *',
      'void *',
      'uint32_t',
      'uint32_t',
      'void *',
      inOutHeader,
      'uint32_t',
    ]) as (...values: unknown[]) => number,
    deleteObject: gdi32.func('int __stdcall DeleteObject(void *object)') as (object: Handle) => number,
    deleteDc: gdi32.func('int __stdcall DeleteDC(void *context)') as (context: Handle) => number,
  }
}
