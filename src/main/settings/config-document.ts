import { join } from 'node:path'
import { app } from 'electron'
import { writeFileAtomically } from '../system/atomic-file.ts'
import { readStoredDocument } from '../system/stored-document.ts'
import { type ConfigDocument, defaultDocument } from './config-store.ts'
import { createCredentialSeal } from './credentials.ts'

/** The settings file, completed with the defaults of the keys that it lacks. */
export function openConfigDocument(): { document: ConfigDocument; save: (document: ConfigDocument) => void } {
  const path = join(app.getPath('userData'), 'vyra-voice-config.json')
  const credentials = createCredentialSeal()
  const stored = readStoredDocument(path)
  let onDisk = stored?.text

  return {
    document: { ...defaultDocument(), ...credentials.open(stored?.document ?? {}) },
    save(document) {
      const text = JSON.stringify(credentials.seal(document), null, 2)
      if (text === onDisk) return
      writeFileAtomically(path, text)
      onDisk = text
    },
  }
}
