import { useCallback, useEffect, useRef, useState } from 'react'
import { type Failure, unsentFailure } from '../../shared/errors.ts'
import { CONFIG_DEFAULTS, type ConfigValues } from '../../shared/settings/config.ts'
import type { AudioDeviceInfo } from '../../shared/speech/types.ts'
import { desktopApi, follow, whenAnswered } from '../desktop-api.ts'
import { useTellFailure } from '../ui/use-tell-failure.ts'

/** What a guide over this page, the command picker, the program itself and other devices change meanwhile. */
const FOLLOWED: readonly string[] = [
  'llmModelId',
  'sttModelId',
  'defaultLLMAction',
  'theme',
] satisfies (keyof ConfigValues)[]

export type UpdateConfig = <Key extends keyof ConfigValues>(key: Key, value: ConfigValues[Key]) => void

/** What the settings screen reads when it opens. */
export function useSettingsData() {
  const tellFailure = useTellFailure()
  const [isLoading, setIsLoading] = useState(true)
  const [config, setConfig] = useState<ConfigValues>(CONFIG_DEFAULTS)
  const [keybindingEnabled, setKeybindingEnabled] = useState(true)
  const [hasTray, setHasTray] = useState(true)
  const [canReadScreen, setCanReadScreen] = useState(true)
  const [appVersion, setAppVersion] = useState<string | null>(null)
  const [audioDevices, setAudioDevices] = useState<readonly AudioDeviceInfo[]>([])
  const [selectedDeviceId, setSelectedDeviceId] = useState('default')

  useEffect(() => {
    const ignore = () => undefined
    Promise.all([desktopApi.config.getAll(), desktopApi.keybinding.isEnabled()])
      .then(([settings, enabled]) => {
        if (settings.success) setConfig({ ...CONFIG_DEFAULTS, ...settings.data })
        if (enabled.success) setKeybindingEnabled(enabled.data)
      }, ignore)
      .finally(() => setIsLoading(false))
    whenAnswered(desktopApi.audio.getSelectedDevice(), (deviceId) => deviceId && setSelectedDeviceId(deviceId))
    whenAnswered(desktopApi.system.getVersion(), setAppVersion)
    whenAnswered(desktopApi.system.hasTray(), setHasTray)
    whenAnswered(desktopApi.system.canReadScreen(), setCanReadScreen)
  }, [])

  useEffect(() => {
    const { audio } = desktopApi
    return follow(audio.getDevices(), (listener) => audio.onDeviceChanged(listener), setAudioDevices)
  }, [])

  /** Nothing else is followed: an echo would replace what has been typed since. */
  useEffect(
    () =>
      desktopApi.config.onChanged(({ key, value }) => {
        if (FOLLOWED.includes(key)) setConfig((before) => ({ ...before, [key]: String(value) }))
      }),
    [],
  )

  /** Each change is written at once. One that can't be stored goes back, or it would seem to hold. */
  const updateConfig = useCallback<UpdateConfig>(
    (key, value) => {
      let previous: ConfigValues[typeof key]
      setConfig((before) => {
        previous = before[key]
        return { ...before, [key]: value }
      })
      const undo = (failure: Failure) => {
        setConfig((now) => (now[key] === value ? { ...now, [key]: previous } : now))
        tellFailure(failure)
      }
      desktopApi.config.set({ key, value }).then(
        (answer) => !answer.success && undo(answer.error),
        (thrown) => undo(unsentFailure(thrown)),
      )
    },
    [tellFailure],
  )

  return {
    isLoading,
    config,
    updateConfig,
    /** For settings that something else has stored already. */
    adopt: (change: Partial<ConfigValues>) => setConfig((before) => ({ ...before, ...change })),
    keybindingEnabled,
    toggleKeybinding(enabled: boolean) {
      setKeybindingEnabled(enabled)
      desktopApi.keybinding.setEnabled({ enabled }).then(
        // The switch must not claim shortcuts that the system refuses.
        (answer) => !answer.success && setKeybindingEnabled(!enabled),
        () => undefined,
      )
    },
    hasTray,
    canReadScreen,
    appVersion,
    audioDevices,
    selectedDeviceId,
    selectDevice(deviceId: string) {
      setSelectedDeviceId(deviceId)
      desktopApi.audio.setSelectedDevice({ deviceId }).catch(() => undefined)
    },
  }
}

/** The microphone test of the audio tab; it ends with the screen at the latest. */
export function useMicrophoneTest(deviceId: string) {
  const [isTesting, setIsTesting] = useState(false)
  const [level, setLevel] = useState(0)
  const [hasFailed, setHasFailed] = useState(false)
  const running = useRef<(() => void) | null>(null)

  const end = useCallback((options: { stopsDevice: boolean }) => {
    if (!running.current) return
    running.current()
    running.current = null
    if (options.stopsDevice) desktopApi.audio.stopTest().catch(() => undefined)
    setIsTesting(false)
    setLevel(0)
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was found out is about one microphone
  useEffect(
    () => () => {
      end({ stopsDevice: true })
      setHasFailed(false)
    },
    [end, deviceId],
  )

  const toggle = async () => {
    if (running.current) {
      end({ stopsDevice: true })
      return
    }
    setIsTesting(true)
    setHasFailed(false)
    const unsubscribe = desktopApi.audio.onTestLevel((event) => {
      if (event.hasFailed) setHasFailed(true)
      if (event.done) end({ stopsDevice: false })
      else setLevel(event.level)
    })
    running.current = unsubscribe
    const answer = await desktopApi.audio.testDevice({ deviceId }).catch(() => null)
    if (running.current !== unsubscribe) {
      // Stopped before the device had opened, and nobody else tests: let it go again.
      if (answer?.success && !running.current) desktopApi.audio.stopTest().catch(() => undefined)
    } else if (!answer?.success) {
      end({ stopsDevice: false })
      setHasFailed(true)
    }
  }
  return { isTesting, level, hasFailed, toggle: () => void toggle() }
}
