import { answerOf, desktopApi } from '../desktop-api.ts'

/** What the page is drawn with from the first moment: asked before its other scripts run, which takes a while. */
export const firstSettings = Promise.all([
  answerOf(desktopApi.config.getTheme()),
  answerOf(desktopApi.config.get({ key: 'language' })),
]).then(([theme, language]) => ({
  theme: theme.success ? theme.data : undefined,
  language: language.success ? language.data : undefined,
}))
