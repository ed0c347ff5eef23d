import { Checkbox } from '@mantine/core'
import { IconArrowDown, IconArrowUp, IconPlus } from '@tabler/icons-react'
import { useState } from 'react'
import { inUserLanguage } from '../../shared/instructions/builtin-instructions.ts'
import type { CustomInstruction } from '../../shared/instructions/instruction-policy.ts'
import { TemplateSection } from '../dictation-templates/template-section.tsx'
import { useI18n } from '../texts/i18n.tsx'
import { ItemButtons } from '../tools/item-buttons.tsx'
import { ToolLoadError, ToolLoading, ToolRow, ToolSection } from '../tools/tool-list.tsx'
import toolClasses from '../tools/tools.module.css'
import { useDeferredDelete, withoutHidden } from '../tools/use-deferred-delete.ts'
import { EmptyStateCard } from '../ui/empty-state-card.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { useNotify } from '../ui/notices.tsx'
import { Page } from '../ui/page.tsx'
import { PageHeader } from '../ui/page-header.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { TactileBadge } from '../ui/tactile-badge.tsx'
import { CommandDialog } from './command-dialog.tsx'
import { CommandTest, useCommandTest } from './command-test.tsx'
import classes from './commands.module.css'
import {
  COMMAND_NONE,
  commandSelection,
  commandSelections,
  moveInstructionInPipeline,
  resolveCommandPipeline,
  toggleInstructionInPipeline,
} from './pipeline-model.ts'
import { PipelineSummary } from './pipeline-summary.tsx'
import { deleteInstruction, useCommands } from './use-commands.ts'
import { useSpokenKeywords } from './use-spoken-keywords.ts'

export function CommandsPage() {
  const { t } = useI18n()
  const notify = useNotify()
  const { instructions, settings, isLoading, hasFailed, reload, choose } = useCommands(() =>
    notify({ message: t('tools.commands.selectFailed'), severity: 'error' }),
  )
  const { hidden, remove } = useDeferredDelete()
  /** The command in the dialog, "new" for one that is being added, null while it is closed. */
  const [edited, setEdited] = useState<CustomInstruction | 'new' | null>(null)

  const stored = withoutHidden(instructions, hidden)
  const visible = stored.map((instruction) => inUserLanguage(instruction, t))
  const pipeline = settings && resolveCommandPipeline(settings, visible)
  const selected = pipeline ? commandSelections(pipeline) : []
  const isRaw = pipeline !== null && commandSelection(pipeline) === COMMAND_NONE
  // The model reads the names as they are stored, as in a dictation.
  const test = useCommandTest(settings && resolveCommandPipeline(settings, stored))

  const keywordOf = useSpokenKeywords()
  const isFirstLoad = isLoading && instructions.length === 0

  const deleteCommand = ({ id, name }: CustomInstruction) =>
    remove({
      id,
      message: t('tools.commands.deleted', { name }),
      commit: () => deleteInstruction(id),
      onCommitted: () => void reload(),
    })

  return (
    <Page>
      <PageHeader
        title={t('nav.commands')}
        count={isFirstLoad ? null : visible.length}
        description={t('tools.commands.description')}
        action={
          <PhysicalButton tone="accent" leftSection={<IconPlus size={16} />} onClick={() => setEdited('new')}>
            {t('tools.commands.add')}
          </PhysicalButton>
        }
      />
      {isFirstLoad ? (
        <ToolLoading />
      ) : (
        <>
          {pipeline && <PipelineSummary pipeline={pipeline} />}
          <ToolSection
            title={t('tools.commands.listTitle')}
            description={t('tools.commands.listHint', {
              first: t('instructions.builtin-clean-speech'),
              second: t('instructions.builtin-formal'),
            })}
          >
            {hasFailed && <ToolLoadError message={t('tools.commands.loadFailed')} onRetry={() => void reload()} />}
            <ul aria-label={t('tools.commands.listTitle')} className={toolClasses.list}>
              <ToolRow selected={isRaw}>
                <Checkbox
                  className={toolClasses.grow}
                  checked={isRaw}
                  disabled={!settings}
                  label={t('tools.commands.none')}
                  description={t('tools.commands.noneHint')}
                  onChange={() => choose([])}
                />
              </ToolRow>
              {visible.map((instruction) => (
                <CommandRow
                  key={instruction.id}
                  instruction={instruction}
                  keyword={keywordOf(instruction.id)}
                  selected={selected}
                  disabled={!settings}
                  onChoose={choose}
                  onEdit={() => setEdited((open) => open ?? instruction)}
                  onDelete={() => deleteCommand(instruction)}
                />
              ))}
            </ul>
            {!isLoading && !hasFailed && visible.length === 0 && (
              <div className={toolClasses.emptyState}>
                <EmptyStateCard message={t('tools.commands.empty')} description={t('tools.commands.emptyHint')} />
              </div>
            )}
          </ToolSection>
          <ToolSection
            collapsible
            defaultOpen={false}
            title={t('tools.commands.test.title')}
            description={t('tools.commands.test.description')}
          >
            <CommandTest {...test} />
          </ToolSection>
          <ToolSection collapsible defaultOpen={false} title={t('template.title')}>
            <TemplateSection />
          </ToolSection>
        </>
      )}
      {edited && (
        <CommandDialog
          instruction={edited === 'new' ? null : (instructions.find(({ id }) => id === edited.id) ?? edited)}
          onClose={() => setEdited(null)}
          onSaved={() => {
            setEdited(null)
            void reload()
          }}
        />
      )}
    </Page>
  )
}

interface CommandRowProps {
  instruction: CustomInstruction
  /** What to say for it, whatever else is chosen. */
  keyword: string | undefined
  /** The ids of all chosen commands in their order. */
  selected: readonly string[]
  disabled: boolean
  onChoose: (ids: readonly string[]) => void
  onEdit: () => void
  onDelete: () => void
}

function CommandRow({ instruction, keyword, selected, disabled, onChoose, onEdit, onDelete }: CommandRowProps) {
  const { t } = useI18n()
  const { id, name, description, isBuiltin } = instruction
  const position = selected.indexOf(id)
  const isSelected = position >= 0
  const isStep = isSelected && selected.length > 1
  const move = (direction: 'up' | 'down') => () => onChoose(moveInstructionInPipeline(selected, id, direction))
  return (
    <ToolRow selected={isSelected}>
      <Checkbox
        className={toolClasses.grow}
        checked={isSelected}
        disabled={disabled}
        label={name}
        description={
          [description, keyword && t('tools.commands.say', { keyword })].filter(Boolean).join(' · ') || undefined
        }
        onChange={() => onChoose(toggleInstructionInPipeline(selected, id))}
      />
      {isSelected && (
        <TactileBadge tone="accent">
          {isStep ? t('tools.commands.stepBadge', { step: position + 1 }) : t('tools.commands.inUse')}
        </TactileBadge>
      )}
      {isBuiltin && <span className={toolClasses.meta}>{t('tools.builtin')}</span>}
      <span className={classes.commandActions}>
        {isStep && (
          <>
            <IconButton label={t('tools.commands.moveUp', { name })} disabled={position === 0} onClick={move('up')}>
              <IconArrowUp size={16} />
            </IconButton>
            <IconButton
              label={t('tools.commands.moveDown', { name })}
              disabled={position === selected.length - 1}
              onClick={move('down')}
            >
              <IconArrowDown size={16} />
            </IconButton>
          </>
        )}
        <ItemButtons name={name} onEdit={onEdit} onDelete={isBuiltin ? undefined : onDelete} />
      </span>
    </ToolRow>
  )
}
