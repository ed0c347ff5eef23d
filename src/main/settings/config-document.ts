import { readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import { whileBusy, writeFileAtomically } from '../system/atomic-file.ts'
import { getLogger } from '../system/logger.ts'
import { type ConfigDocument, defaultDocument } from './config-store.ts'
import { createCredentialSeal } from './credentials.ts'

const log = getLogger('ConfigService')

/**
 * Reads the settings file, completed with the defaults of the keys that it lacks. A file that exists
 * but cannot be read (locked, no access) is a failure: starting from defaults would overwrite it.
 */
export function openConfigDocument(): { document: ConfigDocument; save: (document: ConfigDocument) => void } {
  const path = join(app.getPath('userData'), 'vyra-voice-config.json')
  const credentials = createCredentialSeal()
  let onDisk = readIfPresent(path)
  const stored = onDisk === undefined ? {} : parseDocument(onDisk)
  if (!stored) setAside(path)

  return {
    document: { ...defaultDocument(), ...credentials.open(stored ?? {}) },
    save(document) {
      const text = JSON.stringify(credentials.seal(document), null, 2)
      if (text === onDisk) return
      writeFileAtomically(path, text)
      onDisk = text
    },
  }
}

function readIfPresent(path: string): string | undefined {
  try {
    return whileBusy(() => readFileSync(path, 'utf8'))
  } catch (thrown) {
    if ((thrown as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw thrown
  }
}

function parseDocument(text: string): ConfigDocument | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as ConfigDocument) : undefined
  } catch {
    // The parser's message quotes the text, which may hold a credential.
    return undefined
  }
}

function setAside(path: string) {
  const aside = `${path}.damaged-${new Date().toISOString().replace(/\D/g, '').slice(0, 14)}`
  whileBusy(() => renameSync(path, aside))
  log.error(`The settings file is damaged and was set aside as ${aside}; starting from the defaults`)
}
