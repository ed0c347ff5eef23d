import { Modal, Select, Textarea, TextInput } from '@mantine/core'
import { type FormEvent, useEffect, useState } from 'react'
import { sameLetters } from '../../shared/texts/same-letters.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { SearchInput } from '../ui/search-input.tsx'
import { SegmentControl } from '../ui/segment-control.tsx'
import { writeToClipboard } from '../ui/use-copied.ts'
import { useFocusBefore } from '../ui/use-focus-return.ts'
import { useKeptOpen } from '../ui/use-kept-open.ts'
import classes from './support.module.css'
import {
  buildSupportMailto,
  formatSupportDiagnostics,
  isSupportCategory,
  missingSupportFields,
  SUPPORT_CATEGORIES,
  SUPPORT_EMAIL,
  type SupportDiagnostics,
  type SupportDraft,
} from './support-mail.ts'

type Tab = 'faq' | 'contact'

export function SupportModal({ onClose }: { onClose: () => void }) {
  const { t } = useI18n()
  const [tab, setTab] = useState<Tab>('faq')
  const keptOpen = useKeptOpen()
  useFocusBefore()
  return (
    <Modal
      opened
      onClose={onClose}
      size="lg"
      title={t('support.title')}
      closeButtonProps={{ 'aria-label': t('common.close') }}
      {...keptOpen}
    >
      <SegmentControl
        ariaLabel={t('support.title')}
        value={tab}
        onChange={setTab}
        options={(['faq', 'contact'] as const).map((value) => ({ value, label: t(`support.tab.${value}`) }))}
      />
      <div role="tabpanel" aria-label={t(`support.tab.${tab}`)} className={classes.panel}>
        {tab === 'faq' ? <Faq /> : <Contact />}
      </div>
    </Modal>
  )
}

function Faq() {
  const { t } = useI18n()
  const [search, setSearch] = useState('')
  const query = sameLetters(search.trim())
  const entries = (['mic', 'gpu'] as const)
    .map((id) => ({ id, question: t(`support.faq.${id}.q`), answer: t(`support.faq.${id}.a`) }))
    .filter(({ question, answer }) => [question, answer].some((text) => sameLetters(text).includes(query)))
  return (
    <>
      <SearchInput
        value={search}
        onChange={setSearch}
        placeholder={t('support.faq.search')}
        found={query ? entries.length : undefined}
      />
      {entries.length === 0 && <p className={classes.quiet}>{t('support.faq.empty')}</p>}
      {entries.map(({ id, question, answer }) => (
        <section key={id} className={classes.entry}>
          <h3>{question}</h3>
          <p>{answer}</p>
        </section>
      ))}
    </>
  )
}

function useDiagnostics(): SupportDiagnostics {
  const [diagnostics, setDiagnostics] = useState<SupportDiagnostics>({ appVersion: null, platform: null })
  useEffect(() => {
    const take = (part: Partial<SupportDiagnostics>) => setDiagnostics((before) => ({ ...before, ...part }))
    whenAnswered(desktopApi.system.getVersion(), (appVersion) => take({ appVersion }))
    whenAnswered(desktopApi.system.getPlatform(), (platform) => take({ platform }))
  }, [])
  return diagnostics
}

function Contact() {
  const { t } = useI18n()
  const diagnostics = useDiagnostics()
  const [draft, setDraft] = useState<SupportDraft>({ category: 'general', subject: '', details: '' })
  const [missing, setMissing] = useState<readonly string[]>([])
  const [status, setStatus] = useState<'idle' | 'opening' | 'opened' | 'openedInPart' | 'failed'>('idle')

  const change = (part: Partial<SupportDraft>) => {
    setDraft((before) => ({ ...before, ...part }))
    setStatus('idle')
  }
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (status === 'opening') return
    const fields = missingSupportFields(draft)
    setMissing(fields)
    if (fields.length > 0) return
    setStatus('opening')
    const { url, isWhole } = buildSupportMailto(draft, diagnostics, desktopApi.platform)
    // Before the mail program gets the focus, without which nothing is copied.
    const isCopied = !isWhole && (await writeToClipboard(draft.details.trim()))
    const answer = await desktopApi.system.openExternal({ url }).catch(() => null)
    const opened = isCopied ? 'openedInPart' : 'opened'
    setStatus(answer?.success ? opened : 'failed')
  }
  const errorOf = (field: string) => missing.includes(field) && t('support.contact.required')

  return (
    <form noValidate onSubmit={(event) => void submit(event)} className={classes.form}>
      <p className={classes.quiet}>{t('support.contact.intro')}</p>
      <Select
        label={t('support.contact.category')}
        data={SUPPORT_CATEGORIES.map((value) => ({ value, label: t(`support.category.${value}`) }))}
        value={draft.category}
        allowDeselect={false}
        withCheckIcon={false}
        onChange={(category) => isSupportCategory(category) && change({ category })}
      />
      <TextInput
        required
        label={t('support.contact.subject')}
        placeholder={t('support.contact.subjectPlaceholder')}
        value={draft.subject}
        error={errorOf('subject')}
        onChange={(event) => change({ subject: event.currentTarget.value })}
      />
      <Textarea
        required
        autosize
        minRows={4}
        maxRows={10}
        label={t('support.contact.details')}
        placeholder={t('support.contact.detailsPlaceholder')}
        value={draft.details}
        error={errorOf('details')}
        onChange={(event) => change({ details: event.currentTarget.value })}
      />
      <div className={classes.diagnostics}>
        {t('support.contact.diagnostics')}
        <code>{formatSupportDiagnostics(diagnostics)}</code>
      </div>
      <PhysicalButton type="submit" tone="accent" busy={status === 'opening'}>
        {t('support.contact.submit')}
      </PhysicalButton>
      {(status === 'opened' || status === 'openedInPart') && <p role="status">{t(`support.contact.${status}`)}</p>}
      {status === 'failed' && (
        <p role="alert" className={classes.failure}>
          {t('support.contact.openFailed')}
        </p>
      )}
      <p className={classes.quiet}>
        {t('common.labelled', { label: t('support.contact.address'), value: '' })}
        <code>{SUPPORT_EMAIL}</code>
      </p>
    </form>
  )
}
