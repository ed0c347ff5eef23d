import { app } from 'electron'

/** As tags of languages, the first one first. Linux also has names that are none, such as "C" and "de-DE@euro". */
export function systemLanguages(): string[] {
  return app.getPreferredSystemLanguages().filter((name) => /^[a-z]{2,3}(-[a-z0-9]+)*$/i.test(name))
}
