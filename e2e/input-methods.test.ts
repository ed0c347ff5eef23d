import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { writeScript } from '../speech-engine/script.ts'
import { DICTATION_KEY_CODE } from './support/dictation.ts'
import { until } from './support/display.ts'
import { environmentFor, startInputMethod } from './support/input-method.ts'
import { removeFolder } from './support/remove-folder.ts'
import { pretendSpeechModel, SPEECH } from './support/stand-ins.ts'
import { startTyping, type Typing } from './support/typing.ts'

/** The keys of 이렇게 됬다, 정말 괜찬아요, 내일 뵈요, each with a slip that is mended while the next words are typed. */
const WORDS = ['dlfjgrp ehlTek ', 'wjdakf rhoscksdkdy ', 'sodlf qhldy ']
const MEANT = '이렇게 됐다 정말 괜찮아요 내일 봬요 '
const PAUSE_AFTER_WORD_S = '0.7'

const corrections = ({ program }: Typing) =>
  [...program.output().matchAll(/오타 교정 (\d+)건/g)].reduce((sum, [, count]) => sum + Number(count), 0)

/** In a new window both the input method and the program take a moment, and some methods begin with English. */
const isReady = ({ display, program }: Typing) =>
  until('a field for Korean', async () => {
    const before = program.output().length
    await display.press('r', 'k', 'period')
    await pause(1000)
    const [, length] = /edit=true .*len=([23]) /.exec(program.output().slice(before)) ?? []
    await display.press('ctrl+a', 'Delete')
    // Three are Latin letters.
    if (length === '3') await display.press(`${DICTATION_KEY_CODE}`)
    return length === '2'
  })

/** Types on whether or not a correction is under way, and while a dictation is being recognised. */
async function write(typing: Typing): Promise<void> {
  const { display, program } = typing
  await isReady(typing)
  const before = corrections(typing)
  await display.run(
    'xdotool',
    ...WORDS.flatMap((keys) => ['type', '--delay', '80', '--args', '1', keys, 'sleep', PAUSE_AFTER_WORD_S]),
  )
  await until('the last correction', () => corrections(typing) >= before + WORDS.length)
  const dictations = () => program.output().split('Text inserted (5 chars').length
  const dictated = dictations()
  const speak = ['keydown', `${DICTATION_KEY_CODE}`, 'sleep', '1.5', 'keyup', `${DICTATION_KEY_CODE}`, 'sleep', '0.3']
  await display.run('xdotool', ...speak, 'type', '--delay', '80', 'rmflrh ektl rmflrh ektl ')
  await until('the dictation', () => dictations() > dictated)
}

/** The dictated text may have come between any two words. */
const withoutDictation = (text: string) => text.replace(/(?<=^| )말한 글\. (?=\S|$)/, '').trim()

test.each(['ibus', 'fcitx'] as const)('beside %s nothing typed is lost, doubled or moved', async (method) => {
  const folder = mkdtempSync(join(tmpdir(), 'vyra-input-method-'))
  onTestFinished(() => removeFolder(folder))
  const script = join(folder, 'engine.json')
  writeScript(script, { text: '말한 글.', faults: [{ path: '/transcribe', kind: 'slow', delayMs: 600, stays: true }] })
  const speech = { MICROPHONE_WAV: SPEECH, MICROPHONE_SPEED: '5', SPEECH_ENGINE_SCRIPT: script }
  const settings = { language: 'ko', defaultLLMAction: 'none', typoAutoCorrectUseModel: false }
  const typing = await startTyping(settings, { ...speech, ...environmentFor(method) })
  onTestFinished(() => typing.stop())
  const { desktop, display, program } = typing
  pretendSpeechModel(program.dataFolder)
  onTestFinished(await startInputMethod(method, typing))
  // As Korean keyboards have it: the key for dictation is the one that changes to English.
  await display.run('setxkbmap', '-layout', 'kr', '-option', 'korean:ralt_hangul')

  const browser = await desktop.openTextWindow()
  await browser.focus()
  await write(typing)
  const expected = `${MEANT}그리고 다시 그리고 다시`
  const written = async () => withoutDictation(await browser.text())
  await until('the text in the browser', async () => (await written()) === expected, 10_000).catch(() => {})
  expect(await written()).toBe(expected)

  await desktop.openEditor()
  await write(typing)
  await display.press('ctrl+s')
  const letter = () => readFileSync(join(desktop.environment.HOME ?? '', 'letter-0.txt'), 'utf8')
  await until('the letter', () => withoutDictation(letter()) === expected, 10_000).catch(() => {})
  expect(withoutDictation(letter())).toBe(expected)
})
