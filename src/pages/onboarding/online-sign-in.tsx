/*
 * Draws an onboarding form that signs in to an online account or registers one with an email and a
 * password. Submitting checks the fields first, then passes them to the API method chosen by the
 * tab. A success is handed to the parent, while a failure becomes an alert above the fields. Both
 * tabs share the same state, so typed values survive a switch between them.
 */
import { TextInput } from '@mantine/core'
import { type FormEvent, useEffect, useRef, useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { SegmentControl } from '../ui/segment-control.tsx'
import { useExclusive } from '../ui/use-exclusive.ts'
import { Footer } from './footer.tsx'
import classes from './onboarding.module.css'

interface OnlineSignInProps {
  isShown: boolean
  onBack: () => void
  onSkip: () => void
  onSignedIn: () => Promise<void>
}

export function OnlineSignIn({ isShown, onBack, onSkip, onSignedIn }: OnlineSignInProps) {
  const { t } = useI18n()
  const [tab, setTab] = useState<'login' | 'register'>('login')
  const [email, setEmail] = useState('')
  const [password, setPassword] = useState('')
  const [error, setError] = useState('')
  const { isBusy, exclusively } = useExclusive()
  const emailField = useRef<HTMLInputElement>(null)
  // Depends on `isShown` alone, so typing, which renders the form again, doesn't pull the focus
  // back to this field.
  useEffect(() => {
    if (isShown) emailField.current?.focus()
  }, [isShown])

  const signIn = async () => {
    // Takes the old alert out while the request runs, so that the same failure coming back appears
    // as a new alert.
    setError('')
    // The tab's value is also the method's name: 'register' calls `onlineAuth.register`. A new tab
    // needs a method of the same name.
    const answer = await answerOf(desktopApi.onlineAuth[tab]({ email, password }))
    if (answer.success) await onSignedIn()
    else setError(errorText(answer.error, t))
  }
  // `noValidate` turns off the browser's own check on submitting, so it is run by hand here. An
  // email without "@" or an empty password ends in the text for incomplete input, and no request
  // is made.
  const onSubmit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    // The browser would say it in its own language.
    if (event.currentTarget.checkValidity()) void exclusively(signIn)
    else setError(t('onboarding.auth.incomplete'))
  }

  return (
    <form noValidate onSubmit={onSubmit} className={classes.signIn}>
      <p>{t('onboarding.auth.intro')}</p>
      <SegmentControl
        ariaLabel={t('onboarding.auth.intro')}
        value={tab}
        onChange={setTab}
        options={[
          { value: 'login', label: t('login.signIn') },
          { value: 'register', label: t('login.signUp') },
        ]}
      />
      {error && (
        <p role="alert" className={classes.failure}>
          {error}
        </p>
      )}
      <TextInput
        ref={emailField}
        type="email"
        required
        // Else the browser shows a tooltip of its own, in its own language.
        title=""
        autoComplete="email"
        label={t('onboarding.auth.email')}
        value={email}
        onChange={(event) => setEmail(event.currentTarget.value)}
      />
      <TextInput
        type="password"
        required
        title=""
        autoComplete={tab === 'login' ? 'current-password' : 'new-password'}
        label={t('onboarding.auth.password')}
        value={password}
        onChange={(event) => setPassword(event.currentTarget.value)}
      />
      <Footer onBack={onBack} onSkip={onSkip}>
        <PhysicalButton type="submit" tone="accent" busy={isBusy}>
          {t(`onboarding.auth.${isBusy ? 'processing' : tab === 'login' ? 'submitLogin' : 'submitRegister'}`)}
        </PhysicalButton>
      </Footer>
    </form>
  )
}
