import { Textarea } from '@mantine/core'
import { useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import type { Failure } from '../../shared/errors.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { useExclusive } from '../ui/use-exclusive.ts'
import classes from './commands.module.css'
import { type CommandPipeline, commandTestRequest } from './pipeline-model.ts'

const BLOCKED = { raw: 'blockedRaw', chain: 'blockedChain', missing: 'blockedMissing' } as const

/** One trial of the chosen commands. It belongs to the page, so that closing the section keeps it. */
export function useCommandTest(pipeline: CommandPipeline | null) {
  const { locale } = useI18n()
  const [input, setInput] = useState('')
  const [outcome, setOutcome] = useState<{ text?: string; failure?: Failure }>({})
  const { isBusy, exclusively } = useExclusive()
  const request = pipeline && commandTestRequest(pipeline, input, locale)

  const run = () =>
    void exclusively(async () => {
      if (!request?.ok) return
      setOutcome({})
      const answer = await answerOf(desktopApi.llm.process(request.params))
      setOutcome(answer.success ? { text: answer.data.processedText } : { failure: answer.error })
    })
  return { input, setInput, outcome, request, isBusy, run }
}

export function CommandTest({ input, setInput, outcome, request, isBusy, run }: ReturnType<typeof useCommandTest>) {
  const { t } = useI18n()
  const blocked = request && !request.ok && request.reason !== 'empty' ? BLOCKED[request.reason] : null
  return (
    <div className={classes.test}>
      <Textarea
        autosize
        maxRows={4}
        value={input}
        placeholder={t('tools.commands.test.placeholder')}
        aria-label={t('tools.commands.test.inputLabel')}
        onChange={(event) => setInput(event.currentTarget.value)}
      />
      <PhysicalButton busy={isBusy} disabled={!request?.ok} onClick={run}>
        {t(isBusy ? 'tools.commands.test.running' : 'tools.commands.test.run')}
      </PhysicalButton>
      {blocked && <p className={classes.note}>{t(`tools.commands.test.${blocked}`)}</p>}
      {outcome.text && (
        <div role="status" className={classes.result}>
          <strong>{t('tools.commands.test.result')}</strong>
          <p>{outcome.text}</p>
        </div>
      )}
      {outcome.failure && (
        <p role="alert" className={classes.failure}>
          {t('tools.commands.test.failed', { reason: errorText(outcome.failure, t) })}
        </p>
      )}
    </div>
  )
}
