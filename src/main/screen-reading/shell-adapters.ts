import { createHash } from 'node:crypto'
import { readdirSync, rmSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { app, ClipboardItem, clipboard, dialog } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLlmGateway } from '../language/llm-gateway.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getTTSPlaybackService } from '../speech-output/tts-playback-service.ts'
import { writeUserFileAtomically } from '../system/atomic-file.ts'
import { getLogger } from '../system/logger.ts'
import { getDevelopmentRecogniserPath } from '../system/paths.ts'
import { printPage } from '../windows/print-page.ts'
import { peekScreenOcrOverlayWindow } from '../windows/screen-ocr-overlay.ts'
import { openExternalSafe } from '../windows/web-contents-hardening.ts'
import { captureDisplayAtCursor } from './display-capture.ts'
import { createOllamaPrecisionOcrEngine } from './ollama-precision-engine.ts'
import type { FilesPort, OcrEnginePort, OverlayPort, SavedKind, ScreenOcrDeps } from './screen-ocr-ports.ts'
import { createWindowsOcrEngine, runRecogniser } from './windows-ocr-engine.ts'

/** Told of save dialogs, which need the Escape key for themselves. */
interface DialogGuard {
  enter(): void
  leave(): void
}

/** How the folders of each data folder begin, so that a start may remove them whatever other programs run. */
function folderPrefix(): string {
  const owner = createHash('sha256').update(app.getPath('userData')).digest('hex').slice(0, 12)
  return `vyra-voice-screen-ocr-${owner}`
}

/** What a run left behind that was ended by force. */
export function removeForgottenPictures(): void {
  const parent = app.getPath('temp')
  const attempt = <Result>(act: () => Result) => {
    try {
      return act()
    } catch (thrown) {
      // Another user of the machine may have put a folder there.
      getLogger('ScreenOcr').warn(`Forgotten pictures not removed: ${causeOf(thrown)}`)
    }
  }
  for (const name of attempt(() => readdirSync(parent)) ?? []) {
    if (!name.startsWith(folderPrefix())) continue
    attempt(() => rmSync(join(parent, name), { recursive: true, force: true, maxRetries: 2 }))
  }
}

function createFilesPort(dialogTitle: (kind: SavedKind) => string, guard: DialogGuard): FilesPort {
  const remove = (path: string) => rm(dirname(path), { recursive: true, force: true, maxRetries: 3 })
  return {
    async writeTemp(name, data) {
      // Others may use the same machine: a new folder is nobody else's, and nobody else can read it.
      const path = join(await mkdtemp(join(app.getPath('temp'), folderPrefix())), name)
      try {
        await writeFile(path, data, { mode: 0o600 })
      } catch (thrown) {
        await remove(path).catch(() => {})
        throw thrown
      }
      return path
    },
    remove,
    async askSavePath(kind, defaultName) {
      const extension = kind === 'pdf' ? 'pdf' : 'png'
      const options = {
        title: dialogTitle(kind),
        defaultPath: join(app.getPath('documents'), defaultName),
        filters: [{ name: extension.toUpperCase(), extensions: [extension] }],
      }
      const parent = peekScreenOcrOverlayWindow()
      guard.enter()
      try {
        const answer = await (parent ? dialog.showSaveDialog(parent, options) : dialog.showSaveDialog(options))
        return answer.canceled ? undefined : answer.filePath || undefined
      } finally {
        guard.leave()
      }
    },
    write: async (path, data) => writeUserFileAtomically(path, data),
  }
}

/** A development run elsewhere than on Windows has another recogniser in the same place. */
function createEngine(): OcrEnginePort {
  const program = process.platform === 'win32' ? undefined : getDevelopmentRecogniserPath()
  if (!program) return createWindowsOcrEngine()
  return createWindowsOcrEngine({
    platform: 'win32',
    run: (variables, signal) => runRecogniser(program, [], variables, signal),
  })
}

export function createScreenOcrDeps(
  overlay: OverlayPort,
  dialogTitle: (kind: SavedKind) => string,
  strings: ScreenOcrDeps['strings'],
  guard: DialogGuard,
): ScreenOcrDeps {
  return {
    capture: captureDisplayAtCursor,
    engine: createEngine(),
    precision: createOllamaPrecisionOcrEngine(),
    overlay,
    files: createFilesPort(dialogTitle, guard),
    renderPdf: (htmlPath) =>
      printPage(htmlPath, { preferCSSPageSize: true, margins: { top: 0, bottom: 0, left: 0, right: 0 } }),
    clipboard: {
      writeText: async (text) => clipboard.writeText(text),
      async writeImage(png) {
        const picture = new Blob([new Uint8Array(png)], { type: 'image/png' })
        await clipboard.write([new ClipboardItem({ 'image/png': picture })])
      },
    },
    llm: {
      translate: (text, signal, timeoutMs) =>
        getLlmGateway().processText(text, 'translate', undefined, undefined, { signal, timeoutMs }),
      summarize: (text, signal, timeoutMs) =>
        getLlmGateway().processText(text, 'summarize', undefined, undefined, { signal, timeoutMs }),
    },
    tts: {
      isAvailable: () => getTTSPlaybackService().isAvailable,
      speak: (text) => getTTSPlaybackService().speak(text),
      stop: () => getTTSPlaybackService().stop(),
    },
    openExternal: openExternalSafe,
    config: {
      getOcrLanguage: () => configGet('screenOcrLanguage'),
      setOcrLanguage: (language) => configSet('screenOcrLanguage', language),
    },
    strings,
  }
}
