import { answerOf, desktopApi } from '../desktop-api.ts'

/** What the page is drawn with from the first moment: asked before its other scripts run, which takes a while. */
export const firstSettings: Promise<Record<string, unknown>> = answerOf(desktopApi.config.getAll()).then((answer) =>
  answer.success ? answer.data : {},
)
