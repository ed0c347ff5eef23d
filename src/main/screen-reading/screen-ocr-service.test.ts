import { beforeEach, expect, test, vi } from 'vitest'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { ScreenOcrResult } from '../../shared/screen-reading/recognised-text.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import type { OcrRecognizeRequest, ScreenOcrDeps } from './screen-ocr-ports.ts'
import { ScreenOcrService } from './screen-ocr-service.ts'

const result = (language: string): ScreenOcrResult => ({ language, lines: [], words: [] })
const shot = () => ({
  png: new Uint8Array([1]),
  width: 100,
  height: 50,
  scaleFactor: 1,
  displayBounds: { x: 0, y: 0, width: 100, height: 50 },
  crop: vi.fn(() => new Uint8Array([2])),
})

function makeDeps() {
  const readings: { request: OcrRecognizeRequest; finish: PromiseWithResolvers<ScreenOcrResult> }[] = []
  const files = new Set<string>()
  const deps = {
    capture: vi.fn(async () => shot()),
    engine: {
      maxDimension: 10_000,
      isSupported: vi.fn(() => true),
      listLanguages: vi.fn(async () => ['en-US', 'ko']),
      recognize: vi.fn((request: OcrRecognizeRequest) => {
        const finish = Promise.withResolvers<ScreenOcrResult>()
        readings.push({ request, finish })
        request.signal.addEventListener('abort', () => finish.reject(new Error('aborted')))
        return finish.promise
      }),
    },
    precision: { recognize: vi.fn(async () => 'precise') },
    overlay: { show: vi.fn(), notifyReady: vi.fn(), sendRecognized: vi.fn(), respond: vi.fn(), hide: vi.fn() },
    files: {
      writeTemp: vi.fn(async (name: string) => {
        files.add(name)
        return name
      }),
      remove: vi.fn(async (path: string) => void files.delete(path)),
      askSavePath: vi.fn(async (): Promise<string | undefined> => '/saved'),
      write: vi.fn(async () => {}),
    },
    renderPdf: vi.fn(async () => new Uint8Array([3])),
    clipboard: { writeText: vi.fn(async () => {}), writeImage: vi.fn(async () => {}) },
    llm: {
      translate: vi.fn(async (text: string): Promise<string> => (text === 'a' ? '  ' : ' translated ')),
      summarize: vi.fn(async () => '# **Plan**\n- `a`'),
    },
    tts: { isAvailable: () => true, speak: vi.fn(async () => {}), stop: vi.fn() },
    openExternal: vi.fn(async (url: string) => url.startsWith('https:')),
    config: {
      getOcrLanguage: () => 'auto',
      setOcrLanguage: vi.fn(),
    },
    strings: vi.fn(() => ({}) as ReturnType<ScreenOcrDeps['strings']>),
    now: () => new Date(2026, 0, 31, 9, 5, 7).getTime(),
  } satisfies ScreenOcrDeps
  return { deps, readings, files }
}

let { deps, readings, files } = makeDeps()
let service: ScreenOcrService
let requestId = 0
beforeEach(() => {
  ;({ deps, readings, files } = makeDeps())
  service = new ScreenOcrService(deps)
})

const sessionId = () => deps.overlay.show.mock.lastCall?.[1].sessionId as string
async function ask(type: string, fields: Record<string, unknown> = {}) {
  await service.handleRequest(sessionId(), ++requestId, { type, ...fields })
  return deps.overlay.respond.mock.lastCall?.[0]
}

test('a second press closes the capture, and one during the capture changes nothing', async () => {
  await Promise.all([service.toggle(), service.toggle()])
  expect(deps.overlay.show).toHaveBeenCalledOnce()
  await service.toggle()
  expect(service.isOpen).toBe(false)
  expect(deps.overlay.hide).toHaveBeenCalledOnce()
  expect(await ask('copy-text', { text: 'late' })).toMatchObject({ ok: false, error: 'invalid' })
})

test('an overlay that fails to open leaves no capture behind', async () => {
  deps.strings.mockImplementationOnce(() => {
    throw new Error('broken texts')
  })
  await expect(service.start()).rejects.toThrow('broken texts')
  expect(service.isOpen).toBe(false)
  await service.toggle()
  expect(service.isOpen).toBe(true)
})

test('a capture that was given up while it was taken shows nothing', async () => {
  for (const giveUp of [() => service.abandonStart(), () => service.dispose()]) {
    const starting = service.start()
    await giveUp()
    await starting
    expect(deps.overlay.show).not.toHaveBeenCalled()
  }
})

test('only the newest recognition delivers, and no picture stays', async () => {
  await service.start()
  await vi.waitFor(() => expect(readings).toHaveLength(1))
  expect(await ask('set-language', { language: 'fr' })).toMatchObject({ error: 'invalid' })
  expect(await ask('set-language', { language: 'ko' })).toMatchObject({ ok: true })
  await vi.waitFor(() => expect(readings).toHaveLength(2))
  expect(readings[0]?.request.imagePath).not.toBe(readings[1]?.request.imagePath)
  readings[1]?.finish.resolve(result('ko'))
  readings[0]?.finish.resolve(result('en-US'))
  await vi.waitFor(() => expect(files.size).toBe(0))
  expect(deps.overlay.sendRecognized.mock.calls).toEqual([
    [{ sessionId: sessionId(), ok: true, result: result('ko'), languages: ['en-US', 'ko'] }],
  ])
})

test('quitting stops a hanging recogniser and waits until its picture is gone', async () => {
  await service.start()
  await vi.waitFor(() => expect(readings).toHaveLength(1))
  await service.dispose()
  expect(files.size).toBe(0)
  expect(deps.overlay.sendRecognized).not.toHaveBeenCalled()
})

test('a missing recogniser is told apart from one that failed', async () => {
  const t = getPopupTranslator()
  const failures = [
    [t('screenOcr.errorUnavailable'), new VyraError(ErrorCode.ScreenOcrUnavailable, 'no language')],
    [t('screenOcr.errorRecognition'), new Error('crashed')],
  ] as const
  for (const [error, failure] of failures) {
    deps.engine.recognize.mockRejectedValueOnce(failure)
    await service.start()
    await vi.waitFor(() => expect(deps.overlay.sendRecognized.mock.lastCall?.[0]).toMatchObject({ ok: false, error }))
    service.close()
  }
})

test('answers each request once, with the kind of its failure', async () => {
  await service.start()
  const outside = { x: 500, y: 0, width: 10, height: 10 }
  deps.clipboard.writeText.mockRejectedValueOnce(new Error('busy'))
  deps.files.askSavePath.mockResolvedValueOnce(undefined)
  deps.precision.recognize
    .mockResolvedValueOnce('x'.repeat(4001))
    .mockRejectedValueOnce(new VyraError(ErrorCode.ScreenOcrRecognitionFailed, 'off').because('error.modelServerOff'))
  const cases: [type: string, fields: object, answer: object][] = [
    ['copy-text', { text: 'a' }, { error: 'export' }],
    ['copy-text', { text: ' a ' }, { ok: true }],
    ['copy-text', { text: '  ' }, { error: 'empty' }],
    ['copy-image', { rect: outside }, { error: 'invalid' }],
    ['copy-image', { rect: { x: 90.5, y: -5, width: 50, height: 20 } }, { ok: true }],
    ['save-image', { rect: null }, { ok: true, cancelled: true }],
    ['save-pdf', {}, { ok: true }],
    ['refine-text', { text: 'a', rect: outside }, { error: 'empty' }],
    ['refine-text', { text: 'a' }, { error: 'recognition' }],
    ['refine-text', { text: 'a' }, { error: 'recognition', text: expect.stringContaining('Ollama') }],
    ['refine-text', { text: 'a' }, { ok: true, text: 'precise' }],
    ['translate', { text: 'a' }, { error: 'llm' }],
    ['translate', { text: 'Good morning' }, { ok: true, text: 'translated' }],
    ['summarize', { text: 'a' }, { ok: true, text: 'Plan\n- a' }],
    ['open-link', { url: 'http://example.com' }, { error: 'link' }],
    ['delete-everything', {}, { error: 'invalid' }],
  ]
  for (const [type, fields, answer] of cases) {
    expect(await ask(type, { ...fields }), type).toMatchObject({ requestId, ...answer })
  }
  expect(deps.clipboard.writeText).toHaveBeenLastCalledWith('a')
  expect(deps.files.askSavePath).toHaveBeenLastCalledWith('pdf', 'screen-20260131-090507.pdf')
  expect(deps.llm.translate).toHaveBeenLastCalledWith('Good morning', expect.anything(), expect.anything())
})

test('a web search survives a cut in the middle of an emoji', async () => {
  await service.start()
  expect(await ask('search-web', { text: `${'a'.repeat(299)}😀` })).toMatchObject({ ok: true })
  expect(deps.openExternal.mock.lastCall?.[0]).toMatch(/=a{299}$/)
})

test('closing cancels a translation, stops the voice and answers no more', async () => {
  const translation = Promise.withResolvers<string>()
  deps.llm.translate.mockReturnValueOnce(translation.promise)
  await service.start()
  await ask('speak', { text: 'one' })
  await ask('speak', { text: 'two' })
  expect(deps.tts.stop).toHaveBeenCalledOnce()
  const answers = deps.overlay.respond.mock.calls.length
  const asking = ask('translate', { text: 'a' })
  service.close()
  expect(deps.tts.stop).toHaveBeenCalledTimes(2)
  const [, signal] = deps.llm.translate.mock.lastCall as unknown as [string, AbortSignal]
  expect(signal.aborted).toBe(true)
  translation.resolve('late')
  await asking
  expect(deps.overlay.respond).toHaveBeenCalledTimes(answers)
})
