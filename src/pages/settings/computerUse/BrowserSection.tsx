/*
 * Lets the user choose the browser that agents use, share logins with it, and repair or reset it.
 * State and health are read together as one answer, which the rows are drawn from. Changes run
 * through `change`, which locks the controls, does the work, handles a failure, reads again and
 * then unlocks. Sharing logins needs more: a probe of the source and the user's consent come
 * before the change. A denied read leads to the guidance on disk access, whether the probe finds
 * it or the work runs into it.
 */
import { type AgentBrowserHealth, BROWSER_BACKEND_KINDS, type BrowserBackendKind } from '@marnu/maker-shared/channels'
import { useCallback, useState } from 'react'
import { showFailure } from '../../common/tellFailure'
import { timeAgo } from '../../common/timeAgo'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { currentLocale, type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'
import { Select } from '../../ui/Select'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { promptFullDiskAccessAfterReadDenied } from './fullDiskAccess'
import { RealProfileRow } from './RealProfileRow'
import { ToolGroupSwitch } from './ToolGroupSwitch'
import { UserBrowserRows } from './UserBrowserRows'

/**
 * Some of its functions are passed on bare, such as `recover` and `onChanged`, so they have to
 * work without a `this`.
 */
const { agentBrowser } = hostBridge
/**
 * Fails as a whole if either call fails, so state is never shown without health. Being defined
 * outside the component, it stays the same function from render to render.
 */
const readAll = async () => {
  const [state, health] = await Promise.all([agentBrowser.getState(), agentBrowser.getHealth()])
  return { ...state, health }
}

/** Whatever else is wrong, the copy itself tells. */
const isSourceReadable = () =>
  agentBrowser.probeSourceRead().then(
    ({ readable }) => readable,
    () => true,
  )

/** Which browser agents use, with whose logins, and whether it works. */
export function BrowserSection() {
  const t = useText()
  const { answer: browser, failure, read } = useHostAnswer(readAll, agentBrowser.onChanged)
  const [pending, setPending] = useState(false)
  /** One change at a time: each ends the browser, and one may copy a lot. */
  const change = useCallback(
    async (work: () => Promise<unknown>) => {
      // Set before the work starts, so that the controls are locked for its whole length.
      setPending(true)
      try {
        await work()
      } catch (error) {
        // This one code gets guidance instead of an error message. It is awaited, so the controls
        // stay locked until the guidance is done.
        if (extractIpcError(error)?.code === 'REAL_PROFILE_READ_DENIED') await leadToDiskAccess(t)
        else showFailure(error)
      }
      // Runs after a failure too, since the work may have got partway. Unlocking comes after it,
      // so the controls come back once the new reading is done.
      await read()
      setPending(false)
    },
    [read, t],
  )
  // Stands in while the first reading is under way or after it failed, in which case `failure`
  // shows in the row.
  if (!browser) {
    return (
      <SettingGroup title={t('agentBrowser.title')}>
        <SettingRow label={t('agentBrowser.kind')} hint={t('settings.computerUse.desktop.reading')} error={failure}>
          {() => null}
        </SettingRow>
      </SettingGroup>
    )
  }

  const { active, useRealProfile, source, copiedAt, isCopyPartial, isRunning, health } = browser
  // The copied logins and the state row belong to this kind alone.
  const isExternal = active === 'external'
  // Turning on probes first, so nobody is asked to agree to a copy that can't be read, then asks,
  // then makes the change. Turning off skips both: with `enabled` false the first test ends at
  // once, and `!enabled` keeps `mayCopy` from being called.
  const toggleLogins = async (enabled: boolean) => {
    if (enabled && !(await isSourceReadable())) return leadToDiskAccess(t)
    if (!enabled || (await mayCopy(source, t))) await change(() => agentBrowser.setUseRealProfile({ enabled }))
  }
  // Null means that nothing was copied yet, and the row then has no note.
  const note =
    copiedAt === null
      ? undefined
      : t(`agentBrowser.${isCopyPartial ? 'copiedPartly' : 'copied'}`, {
          time: timeAgo(copiedAt, Date.now(), currentLocale()),
        })
  return (
    <SettingGroup title={t('agentBrowser.title')}>
      <ToolGroupSwitch
        group="browser"
        label={t('agentBrowser.allow')}
        hint={t('settings.computerUse.desktop.allowHint')}
      />
      <SettingRow label={t('agentBrowser.kind')} hint={t(`agentBrowser.kindHint.${active}`)}>
        {(label) => (
          <Select<BrowserBackendKind>
            aria-labelledby={label}
            value={active}
            disabled={pending}
            onValueChange={(kind) => void change(() => agentBrowser.setKind({ kind }))}
            options={BROWSER_BACKEND_KINDS.map((value) => ({ value, label: t(`agentBrowser.kinds.${value}`) }))}
          />
        )}
      </SettingRow>
      <RealProfileRow
        enabled={useRealProfile}
        pending={pending}
        available={isExternal}
        note={note}
        actions={
          useRealProfile && (
            <Button variant="quiet" disabled={pending} onClick={() => void change(agentBrowser.recover)}>
              {t('agentBrowser.copyAgain')}
            </Button>
          )
        }
        onToggle={(enabled) => void toggleLogins(enabled)}
      />
      <UserBrowserRows access={browser.userBrowser} pending={pending} onChange={change} />
      {isExternal && (
        <StateRow
          health={health}
          isRunning={isRunning}
          pending={pending}
          onRecover={() => void change(agentBrowser.recover)}
          onReset={() => void change(agentBrowser.reset)}
        />
      )}
    </SettingGroup>
  )
}

interface StateRowProps {
  readonly health: AgentBrowserHealth
  readonly isRunning: boolean
  readonly pending: boolean
  readonly onRecover: () => void
  readonly onReset: () => void
}

/**
 * Recovering starts at once, while resetting asks first. Both end in the parent's `change`, whose
 * `pending` comes back to lock the buttons.
 */
function StateRow({ health, isRunning, pending, onRecover, onReset }: StateRowProps) {
  const t = useText()
  const { status, message } = health
  // Running counts only for a healthy browser: 'ready' while running reads the text for 'running',
  // but 'failed' while running still reads the one for 'failed'. An absent message joins as an
  // empty string.
  const words = [t(`agentBrowser.states.${isRunning && status === 'ready' ? 'running' : status}`), message].join(' ')
  // Moves the words from the hint to the error and brings up the button that tries again.
  const isBroken = status === 'no-browser' || status === 'proxy-refused' || status === 'failed'
  const reset = async () => {
    const isSure = await confirm({
      title: t('agentBrowser.resetTitle'),
      description: t('agentBrowser.resetText'),
      confirmText: t('agentBrowser.resetConfirm'),
      destructive: true,
    })
    if (isSure) onReset()
  }
  return (
    <SettingRow label={t('agentBrowser.state')} {...(isBroken ? { error: words } : { hint: words })}>
      {() => (
        <>
          {isBroken && (
            <Button busy={pending} onClick={onRecover}>
              {t('agentBrowser.again')}
            </Button>
          )}
          <Button variant="quiet" disabled={pending} onClick={() => void reset()}>
            {t('agentBrowser.reset')}
          </Button>
        </>
      )}
    </SettingRow>
  )
}

/** Agents could then do everything there that the user can. */
const mayCopy = (source: string | null, t: Translate): Promise<boolean> =>
  confirm({
    title: t('agentBrowser.copyTitle', { browser: source ?? t('agentBrowser.title') }),
    description: t('agentBrowser.copyText'),
    confirmText: t('agentBrowser.copyConfirm'),
    mustBeRead: true,
  })

/**
 * Used both before a copy, when the probe finds the source unreadable, and after one that the host
 * refused.
 */
const leadToDiskAccess = (t: Translate) =>
  promptFullDiskAccessAfterReadDenied({
    ...{ platform: hostBridge.platform, ask: confirm, t, openExternal: hostBridge.openExternal },
    // When the settings can't be opened, a notice says so, as no row here shows that failure.
    onOpenFailed: () => notices.error(t('settings.computerUse.realProfile.openFailed')),
  })
