import { IconPlayerPlay, IconPlus } from '@tabler/icons-react'
import { useEffect, useRef, useState } from 'react'
import { inUserLanguage } from '../../shared/dictation/template-language.ts'
import type { DictationTemplate, TemplateSessionState } from '../../shared/dictation/templates.ts'
import { errorText } from '../../shared/errors/explain-error.ts'
import { answerOf, desktopApi, isDeleted } from '../desktop-api.ts'
import { DictationHint } from '../keys/dictation-hint.tsx'
import { openSettings } from '../navigation/window-events.ts'
import { useI18n } from '../texts/i18n.tsx'
import { ItemButtons } from '../tools/item-buttons.tsx'
import { ToolRow } from '../tools/tool-list.tsx'
import toolClasses from '../tools/tools.module.css'
import { useDeferredDelete, withoutHidden } from '../tools/use-deferred-delete.ts'
import { EmptyStateCard } from '../ui/empty-state-card.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { Led } from '../ui/led.tsx'
import { useNotify } from '../ui/notices.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { TemplateDialog } from './template-dialog.tsx'
import classes from './templates.module.css'
import { useTemplates } from './use-templates.ts'

/** Forms that the user fills by voice, field by field. */
export function TemplateSection() {
  const { t } = useI18n()
  const notify = useNotify()
  const { templates, session, lastOutput, isLoading, reload, forgetOutput, cancel } = useTemplates()
  const { hidden, remove } = useDeferredDelete()
  /** The template in the dialog, "new" for one that is being made, null while it is closed. */
  const [edited, setEdited] = useState<DictationTemplate | 'new' | null>(null)
  const visible = withoutHidden(templates, hidden).map((template) => inUserLanguage(template, t))
  const dictated = visible.find(({ id }) => id === session?.templateId)

  const start = async (templateId: string) => {
    forgetOutput()
    const answer = await answerOf(desktopApi.dictationTemplate.startSession({ templateId }))
    if (answer.success) return
    notify({ message: t('tools.templates.startFailed', { reason: errorText(answer.error, t) }), severity: 'error' })
  }
  const deleteTemplate = ({ id, name }: DictationTemplate) =>
    remove({
      id,
      message: t('tools.templates.deleted', { name }),
      commit: () => isDeleted(desktopApi.dictationTemplate.delete({ id })),
      onCommitted: () => void reload(),
    })

  return (
    <>
      <div className={classes.intro}>
        <p>{t('tools.templates.description')}</p>
        <PhysicalButton size="sm" leftSection={<IconPlus size={14} />} onClick={() => setEdited('new')}>
          {t('template.create')}
        </PhysicalButton>
      </div>
      {session && <SessionPanel session={session} template={dictated} onCancel={cancel} />}
      {!session && lastOutput && <LastOutput text={lastOutput} onClose={forgetOutput} />}
      {visible.length > 0 ? (
        <ul aria-label={t('template.title')} className={toolClasses.list}>
          {visible.map((template) => (
            <TemplateRow
              key={template.id}
              template={template}
              canStart={!session}
              onStart={() => void start(template.id)}
              onEdit={() => setEdited((open) => open ?? template)}
              onDelete={() => deleteTemplate(template)}
            />
          ))}
        </ul>
      ) : (
        !isLoading && (
          <div className={toolClasses.emptyState}>
            <EmptyStateCard message={t('template.empty')} description={t('tools.templates.emptyHint')} />
          </div>
        )
      )}
      {edited && (
        <TemplateDialog
          template={edited === 'new' ? null : edited}
          onClose={() => setEdited(null)}
          onSaved={() => {
            setEdited(null)
            void reload()
          }}
        />
      )}
    </>
  )
}

interface SessionPanelProps {
  session: TemplateSessionState
  template: DictationTemplate | undefined
  onCancel: () => void
}

function SessionPanel({ session, template, onCancel }: SessionPanelProps) {
  const { t } = useI18n()
  const { currentFieldIndex, totalFields } = session
  const currentField = template?.fields[currentFieldIndex] ?? session.currentField
  const panel = useRef<HTMLDivElement>(null)
  // Whoever has started the last of many would else see nothing happen.
  useEffect(() => panel.current?.scrollIntoView({ block: 'nearest' }), [])
  return (
    <div ref={panel} role="status" className={classes.panel}>
      <div className={classes.panelHead}>
        <Led color="blue" />
        <span className={toolClasses.grow}>
          {template?.name ?? session.templateName}: {currentField?.label ?? '…'}
        </span>
        <span className={toolClasses.meta}>
          {currentFieldIndex + 1}/{totalFields}
        </span>
        <PhysicalButton size="sm" onClick={onCancel}>
          {t('template.cancelSession')}
        </PhysicalButton>
      </div>
      {currentField?.promptText && <p>{currentField.promptText}</p>}
      <DictationHint text="tools.templates.say" onSetShortcut={() => openSettings('general')} />
    </div>
  )
}

function LastOutput({ text, onClose }: { text: string; onClose: () => void }) {
  const { t } = useI18n()
  const notify = useNotify()
  const copy = () =>
    navigator.clipboard.writeText(text).then(
      () => notify({ message: t('common.copied'), severity: 'success' }),
      () => notify({ message: t('tools.copyFailed'), severity: 'error' }),
    )
  return (
    <div className={classes.panel}>
      <div className={classes.panelHead}>
        <strong className={toolClasses.grow}>{t('tools.templates.lastOutput')}</strong>
        <PhysicalButton size="sm" onClick={() => void copy()}>
          {t('common.copy')}
        </PhysicalButton>
        <PhysicalButton size="sm" tone="ghost" onClick={onClose}>
          {t('common.close')}
        </PhysicalButton>
      </div>
      <p>{text}</p>
    </div>
  )
}

interface TemplateRowProps {
  template: DictationTemplate
  canStart: boolean
  onStart: () => void
  onEdit: () => void
  onDelete: () => void
}

function TemplateRow({ template, canStart, onStart, onEdit, onDelete }: TemplateRowProps) {
  const { t } = useI18n()
  const { name, description, fields, isBuiltin } = template
  const count = t('tools.templates.fieldCount', { count: fields.length })
  return (
    <ToolRow>
      <span className={toolClasses.grow}>
        {name}
        <span className={classes.details}>{description ? `${count} · ${description}` : count}</span>
      </span>
      {isBuiltin && <span className={toolClasses.meta}>{t('tools.builtin')}</span>}
      <span className={classes.templateActions}>
        <IconButton
          label={t('tools.templates.startItem', { name })}
          hint={t('template.startSession')}
          disabled={!canStart}
          onClick={onStart}
        >
          <IconPlayerPlay size={16} />
        </IconButton>
        <ItemButtons name={name} onEdit={onEdit} onDelete={isBuiltin ? undefined : onDelete} />
      </span>
    </ToolRow>
  )
}
