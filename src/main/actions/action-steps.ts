import { execFile, spawn } from 'node:child_process'
import { shell } from 'electron'
import type { ZaredActionName } from '../../shared/actions/voice-actions.ts'
import { ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import { getTextInsertService } from '../insertion/text-insert-service.ts'
import { powershellPath } from '../system/powershell.ts'
import { endProcessTree, OWN_GROUP } from '../system/process-tree.ts'
import { openExternalSafe } from '../windows/web-contents-hardening.ts'
import { isSafeAppName, toSendKeys } from './action-plan.ts'

const COMMAND_TIMEOUT_MS = 10_000

const failure = (message: string) => new VyraError(ErrorCode.ZaredActionExecutionFailed, message)

/** How each action is done; a step that did not work throws. */
export const ACTION_STEPS: Record<ZaredActionName, (target: string) => Promise<void>> = {
  async open_app(name) {
    if (!isSafeAppName(name)) throw failure(`Unsupported app name: ${name}`)
    await runVerbatim('cmd.exe', ['/d', '/s', '/c', `"start "" "${name}""`])
  },

  async open_url(url) {
    if (!(await openExternalSafe(url))) throw failure(`Blocked URL: ${url}`)
  },

  async open_file(path) {
    const problem = await shell.openPath(path)
    if (problem) throw failure(problem)
  },

  async keyboard_shortcut(combination) {
    const sequence = VOLUME_KEYS.get(combination.toLowerCase()) ?? toSendKeys(combination)
    if (sequence === null) throw failure(`Unsupported key combo: ${combination}`)
    const script = '(New-Object -ComObject WScript.Shell).SendKeys([string]$env:VYRA_SEND_KEYS)'
    await run(powershellPath(), ['-NoProfile', '-NonInteractive', '-Command', script], { VYRA_SEND_KEYS: sequence })
  },

  async type_text(text) {
    try {
      await getTextInsertService().insertText(text)
    } catch (thrown) {
      throw errorFrom(thrown, ErrorCode.ZaredActionExecutionFailed, 'Type text failed')
    }
  },

  async system_command(command) {
    await new Promise<void>((resolve, reject) => {
      const child = spawn(command, { ...OWN_GROUP, shell: true, windowsHide: true, stdio: 'ignore' })
      // The shell's own end wouldn't end what it runs.
      const timer = setTimeout(() => {
        endProcessTree(child)
        reject(failure('Command failed (timed out)'))
      }, COMMAND_TIMEOUT_MS)
      child.once('error', reject)
      child.once('close', (code) => {
        clearTimeout(timer)
        if (code === 0) resolve()
        else reject(failure(`Command failed (exit code ${code})`))
      })
    })
  },
}

/** SendKeys takes a virtual-key code as the character of that number. */
const VOLUME_KEYS = new Map([
  ['volumeup', String.fromCharCode(175)],
  ['volumedown', String.fromCharCode(174)],
  ['volumemute', String.fromCharCode(173)],
])

function run(program: string, args: string[], extraEnv: Record<string, string>): Promise<void> {
  return new Promise((resolve, reject) => {
    execFile(program, args, { windowsHide: true, env: { ...process.env, ...extraEnv } }, (error) =>
      error ? reject(error) : resolve(),
    )
  })
}

/** For the command interpreter, whose own quoting rules the usual argument quoting would break. */
function runVerbatim(program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    execFile(program, args, { windowsHide: true, windowsVerbatimArguments: true }, (error) =>
      error ? reject(error) : resolve(),
    )
  })
}
