import type { App } from 'electron'

/** Names the per-user data folder and the single-instance lock. */
const APP_NAME = 'vyra-voice'
/** The installer registers the program under the same id; the taskbar groups its windows by it. */
const APP_USER_MODEL_ID = 'com.vyra.voice'

/** Comes before anything that reads the data folder. */
export function applyAppIdentity(app: App): void {
  app.setName(APP_NAME)
  app.setAppUserModelId(APP_USER_MODEL_ID)
}
