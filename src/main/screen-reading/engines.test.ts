import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { type ModelServer, startModelServer } from '../../../outside/model-server/server.ts'
import { ErrorCode } from '../../shared/errors.ts'
import { OCR_SCRIPT } from './ocr-script.ts'
import { createOllamaPrecisionOcrEngine } from './ollama-precision-engine.ts'
import { captureScreenRegion, type ScreenFunctions } from './win32-screen-capture.ts'
import { createWindowsOcrEngine, encodeCommand } from './windows-ocr-engine.ts'

const signal = new AbortController().signal

describe('the recogniser of Windows', () => {
  const engineThatPrints = (printed: string) => {
    const run = vi.fn(async () => printed)
    return { run, engine: createWindowsOcrEngine({ platform: 'win32', run }) }
  }
  const request = { imagePath: 'C:\\screen.png', language: 'ko', scale: 1.25, signal }

  test('is asked through the environment, and its flattened lists are mended', async () => {
    const word = '{"t":"글","x":1,"y":2,"w":3,"h":4}'
    const { engine, run } = engineThatPrints(`WARNING: slow\r\n{"lang":"ko","lines":{"words":${word}}}\r\n`)
    expect((await engine.recognize(request)).words).toMatchObject([{ text: '글', line: 0 }])
    expect(run).toHaveBeenCalledWith(
      { VYRA_OCR_MODE: 'recognize', VYRA_OCR_IMAGE: 'C:\\screen.png', VYRA_OCR_LANG: 'ko', VYRA_OCR_SCALE: '1.25' },
      signal,
    )
    expect(await engineThatPrints('{"languages":"ko"}').engine.listLanguages()).toEqual(['ko'])
  })

  test.each([
    ['{"error":"no-language"}', ErrorCode.ScreenOcrUnavailable, 'No Windows OCR language is installed'],
    ['{"error":"exception","message":"no file"}', ErrorCode.ScreenOcrRecognitionFailed, 'OCR engine error: no file'],
    ['{"lang":"ko"}', ErrorCode.ScreenOcrRecognitionFailed, 'OCR engine output has an unexpected shape'],
    ['} nothing {', ErrorCode.ScreenOcrRecognitionFailed, 'OCR engine returned no parsable output'],
  ])('reports %s', async (printed, code, message) => {
    await expect(engineThatPrints(printed).engine.recognize(request)).rejects.toMatchObject({ code, message })
  })

  test('gets a script that fits into a command line', () => {
    expect(encodeCommand(OCR_SCRIPT).length).toBeLessThan(32_000)
  })

  test('says that PowerShell may be blocked when it fails or says nothing', async () => {
    const reason = { key: 'error.powershell' }
    await expect(engineThatPrints('').engine.recognize(request)).rejects.toMatchObject({ reason })
    const run = () => Promise.reject(new Error('ended with EACCES'))
    const engine = createWindowsOcrEngine({ platform: 'win32', run })
    await expect(engine.recognize(request)).rejects.toMatchObject({ reason })
  })
})

describe('reading a region with GDI', () => {
  const STEPS = ['getDc', 'createCompatibleDc', 'createCompatibleBitmap', 'bitBlt', 'getDiBits'] as const

  /** Handles are the names of what they stand for; the functions say what they free. */
  function gdi(failing?: (typeof STEPS)[number]) {
    const freed: unknown[] = []
    const free = (handle: unknown) => freed.push(handle)
    const functions = {
      getDc: () => 'screen',
      createCompatibleDc: () => 'memory',
      createCompatibleBitmap: () => 'bitmap',
      selectObject: () => 'previous',
      bitBlt: () => 1,
      getDiBits: (...values: unknown[]) => values[3],
      deleteObject: free,
      deleteDc: free,
      releaseDc: (_window: unknown, handle: unknown) => free(handle),
      ...(failing && { [failing]: () => 0 }),
    } as ScreenFunctions
    return { functions, freed }
  }

  test('gives opaque pixels', () => {
    const { functions, freed } = gdi()
    const region = captureScreenRegion({ x: -1920, y: 0, width: 1.6, height: 1 }, functions)
    expect(region).toEqual({ width: 2, height: 1, bgra: Buffer.from([0, 0, 0, 255, 0, 0, 0, 255]) })
    expect(freed).toEqual(['bitmap', 'memory', 'screen'])
    expect(captureScreenRegion({ x: 0, y: 0, width: 16_385, height: 1 }, functions)).toBeNull()
  })

  test.each([
    ['getDc', []],
    ['createCompatibleDc', ['screen']],
    ['createCompatibleBitmap', ['memory', 'screen']],
    ['bitBlt', ['bitmap', 'memory', 'screen']],
    ['getDiBits', ['bitmap', 'memory', 'screen']],
  ] as const)('frees what it made when %s fails', (step, expected) => {
    const { functions, freed } = gdi(step)
    expect(captureScreenRegion({ x: 0, y: 0, width: 2, height: 2 }, functions)).toBeNull()
    expect(freed).toEqual(expected)
  })
})

describe('reading precisely with the local vision model', () => {
  let server: ModelServer
  beforeAll(async () => {
    server = await startModelServer()
  })
  afterAll(() => server.close())
  beforeEach(() => void server.requests.splice(0))

  const read = (serverUrl = `${server.url}/`, ensureRunning = vi.fn(async () => 'running')) =>
    createOllamaPrecisionOcrEngine({ serverUrl, ensureRunning, readImage: async () => Buffer.from('png') }).recognize({
      imagePath: '/region.png',
      signal,
      maxOutputTokens: 300.7,
    })

  test('no picture goes to another machine', async () => {
    const ensureRunning = vi.fn()
    for (const address of ['http://192.168.0.9:11434', 'http://localhost.example.com', 'nonsense']) {
      await expect(read(address, ensureRunning)).rejects.toMatchObject({
        code: ErrorCode.ScreenOcrUnavailable,
        reason: { key: 'screenOcr.errorPrecisionElsewhere' },
      })
    }
    server.plan('/api/generate', { status: 307, headers: { location: 'http://192.168.0.9/api/generate' } })
    await expect(read()).rejects.toMatchObject({ code: ErrorCode.ScreenOcrRecognitionFailed })
    expect(ensureRunning).not.toHaveBeenCalled()
  })

  test('downloads the model once, and refuses a reading that was cut off', async () => {
    server.plan('/api/generate', { reply: 'read\r\n' }, { reply: 'half', isCut: true })
    expect(await read()).toBe('read\r\n')
    await expect(read()).rejects.toThrow('GLM-OCR returned an incomplete or truncated result')
    expect(server.requests.filter(({ path }) => path === '/api/pull').length).toBeLessThan(2)
    expect(server.requests.at(-1)?.body).toMatchObject({ images: ['cG5n'], options: { num_predict: 300 } })
  })
})
