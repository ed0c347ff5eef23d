import { useI18n } from '../texts/i18n.tsx'
import classes from './commands.module.css'
import { type CommandPipeline, llmActionLabelKey } from './pipeline-model.ts'

/** Tells in words what happens to a dictation. */
export function PipelineSummary({ pipeline }: { pipeline: CommandPipeline }) {
  const { t } = useI18n()
  const { choice, steps } = describe(pipeline, t)
  return (
    <div className={classes.summary}>
      <p>
        {t('tools.commands.pipeline.current')}{' '}
        <strong data-missing={pipeline.kind === 'instruction-missing' || undefined}>{choice}</strong>
      </p>
      <ol aria-label={t('tools.commands.pipeline.stepsLabel')}>
        {[t('tools.commands.pipeline.stepStt'), ...steps, t('tools.commands.pipeline.stepInsert')].map((step) => (
          <li key={step}>{step}</li>
        ))}
      </ol>
    </div>
  )
}

function describe(pipeline: CommandPipeline, t: ReturnType<typeof useI18n>['t']): { choice: string; steps: string[] } {
  switch (pipeline.kind) {
    case 'raw':
      return { choice: t('tools.commands.none'), steps: [t('tools.commands.pipeline.stepRaw')] }
    case 'instruction-missing':
      return { choice: t('tools.commands.pipeline.missing'), steps: [t('tools.commands.pipeline.stepMissing')] }
    case 'instruction': {
      const { name } = pipeline.instruction
      return { choice: name, steps: [t('tools.commands.pipeline.stepInstruction', { name })] }
    }
    case 'instructions':
      return {
        choice: pipeline.instructions.map(({ name }, index) => `${index + 1}. ${name}`).join(' → '),
        steps: pipeline.instructions.map(({ name }, index) =>
          t('tools.commands.pipeline.stepPipelineItem', { step: index + 1, name }),
        ),
      }
    case 'action': {
      const action = t(llmActionLabelKey(pipeline.action))
      return { choice: action, steps: [t('tools.commands.pipeline.stepAction', { action })] }
    }
  }
}
