import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

const FIND_BUS = [
  ...['--session', '--print-reply=literal', '--dest=org.a11y.Bus', '/org/a11y/bus'],
  'org.a11y.Bus.GetAddress',
]
const PATIENCE_MS = 5000
const HEARD_EVENTS = {
  destination: 'org.a11y.atspi.Registry',
  path: '/org/a11y/atspi/registry',
  interface: 'org.a11y.atspi.Registry',
  member: 'GetRegisteredEvents',
}
const SPEAKER = '/org/a11y/atspi/accessible/speaker'
/** As numbers of the accessibility bus: the role "notification", the states "showing" and "visible". */
const ROLE = 101
const STATES = [(1 << 25) | (1 << 30), 0]
/** It may break in on what is being said. */
const ASSERTIVE = 2

const log = getLogger('Announcements')

let speaker: Promise<(text: string) => Promise<void>> | undefined

/**
 * On Linux, screen readers pass over all that happens in a browser's window behind another program's, and count ours
 * among them. So a popup's page has its words announced from here, by an object that belongs to no window.
 */
export async function announce(text: string): Promise<void> {
  speaker ??= openSpeaker()
  try {
    const say = await speaker
    await say(text)
  } catch (thrown) {
    speaker = undefined
    log.info(`Nothing can be announced: ${causeOf(thrown)}`)
  }
}

async function openSpeaker() {
  const { Message, sessionBus, Variant } = await import('@jellybrick/dbus-next')
  const { stdout } = await promisify(execFile)('dbus-send', FIND_BUS, { timeout: PATIENCE_MS })
  const bus = sessionBus({ busAddress: stdout.trim() })
  await new Promise<void>((resolve, reject) => {
    bus.once('connect', () => resolve())
    bus.on('error' as 'connect', (failure?: unknown) => {
      speaker = undefined
      reject(failure)
    })
  })
  // Whoever hears of an object first asks what it is.
  const answers: Record<string, [signature: string, value: unknown]> = {
    GetRole: ['u', ROLE],
    GetState: ['au', STATES],
    'Get Parent': ['v', new Variant('(so)', ['', '/org/a11y/atspi/null'])],
  }
  bus.addMethodHandler((question) => {
    const answer = answers[question.member === 'Get' ? `Get ${question.body[1]}` : question.member]
    if (answer) bus.send(Message.newMethodReturn(question, answer[0], [answer[1]]))
    return answer !== undefined
  })
  const tell = (event: string, ...body: unknown[]) =>
    bus.send(Message.newSignal(SPEAKER, 'org.a11y.atspi.Event.Object', event, 'siiva{sv}', [...body, {}]))
  return async (text: string) => {
    answers['Get Name'] = ['v', new Variant('s', text)]
    const events = JSON.stringify((await bus.call(new Message(HEARD_EVENTS)))?.body)
    // Orca before 46 knows no announcements, but reads a notification that comes up.
    const isOld = events.includes('StateChanged:Showing') && !events.includes('Announcement')
    if (isOld) tell('StateChanged', 'showing', 1, 0, new Variant('i', 0))
    else tell('Announcement', '', ASSERTIVE, 0, new Variant('s', text))
  }
}
