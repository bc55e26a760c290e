/*
 * Renders the settings rows of one relay service: its switch and status, a row for connecting an
 * account, a row per connected account, and behavior switches when the view carries them. The
 * component holds no state of its own, so what it shows follows from `view`. A change starts a
 * host call and hands the promise of the new snapshot to `ask`, whose owner takes in the result.
 * While the service is off, only the first row is left. Opening a page brings no snapshot, so that
 * path goes through `tellFailure` instead.
 */
import {
  HOOK_BEHAVIORS,
  type HookAccount,
  type HookControlSnapshot,
  type HookPage,
  type HookProviderView,
} from '@marnu/maker-shared/hookControl'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'

interface RelayProviderRowsProps {
  readonly view: HookProviderView
  /**
   * Gets a call that is already under way. The receiver deals with both result and failure, so
   * nothing here awaits it.
   */
  readonly ask: (question: Promise<HookControlSnapshot>) => void
}

/** One service of the relay: whether it is on, and who reaches this computer through it. */
export function RelayProviderRows({ view, ask }: RelayProviderRowsProps) {
  const t = useText()
  const { provider, enabled, status, accounts, pendingBind, canAdd, behavior } = view
  const { hookControl } = hostBridge
  // The unbinding starts after the user has agreed; a refusal leaves the account as it is.
  const disconnect = async ({ id, name }: HookAccount) => {
    const isSure = await confirm({
      title: t('im.relay.disconnectTitle', { name }),
      description: t('im.relay.disconnectHint'),
      confirmText: t('im.relay.disconnect'),
      destructive: true,
    })
    if (isSure) ask(hookControl.unbind(provider, id))
  }
  // A plain function that returns an element, not a component. The page name picks both the text
  // and what the host opens, so a new page needs its own entry under `im.relay.pages`.
  const openButton = (page: HookPage) => (
    <Button onClick={() => void tellFailure(() => hookControl.openPage(provider, page))}>
      {t(`im.relay.pages.${page}`)}
    </Button>
  )
  // A failed or expired attempt is still a `pendingBind`, so its row stays, shows the message as
  // an error and offers a new try beside the cancel button.
  const isOver = pendingBind?.state === 'failed' || pendingBind?.state === 'expired'
  // True when the service is ready but nobody is connected. With status 'connected', no accounts
  // and no pending attempt, the row appears with a connect button. With one account it is false,
  // and the add button in the first row takes over if `canAdd` allows it. It can't be true
  // together with `isOver`, which needs a pending attempt.
  const needsAccount = enabled && status === 'connected' && !accounts.length && !pendingBind
  return (
    <>
      <SettingRow
        label={t(`im.relay.names.${provider}`)}
        hint={
          <span role="status">
            {status === 'disabled' ? t(`im.relay.about.${provider}`) : t(`im.settings.status.${status}`)}
          </span>
        }
      >
        {(label) => (
          <>
            {enabled && canAdd && accounts.length > 0 && (
              <Button onClick={() => ask(hookControl.bind(provider))}>{t('im.relay.add')}</Button>
            )}
            <Switch
              aria-labelledby={label}
              checked={enabled}
              onCheckedChange={(isOn) => ask(hookControl.setProviderEnabled(provider, isOn))}
            />
          </>
        )}
      </SettingRow>
      {enabled && (pendingBind || needsAccount) && (
        <SettingRow
          label={t('im.relay.agree')}
          hint={pendingBind && <span role="status">{t(`im.relay.state.${pendingBind.state}`)}</span>}
          error={isOver ? (pendingBind?.message ?? undefined) : undefined}
        >
          {() => (
            <>
              {pendingBind && (
                <Button onClick={() => ask(hookControl.cancelBind(provider))}>{t('im.relay.cancel')}</Button>
              )}
              {pendingBind?.canOpen && openButton('bind')}
              {(isOver || needsAccount) && (
                <Button onClick={() => ask(hookControl.bind(provider))}>
                  {t(isOver ? 'im.relay.again' : 'im.settings.connect')}
                </Button>
              )}
            </>
          )}
        </SettingRow>
      )}
      {enabled &&
        accounts.map((account) => (
          <SettingRow
            key={account.id}
            label={account.name}
            hint={account.isDisplaced ? t('im.relay.elsewhere') : account.userName}
          >
            {() => (
              <>
                {provider === 'telegram' && openButton('group')}
                {provider !== 'slack' && openButton('account')}
                <Button onClick={() => void disconnect(account)}>{t('im.relay.disconnect')}</Button>
              </>
            )}
          </SettingRow>
        ))}
      {enabled &&
        behavior &&
        HOOK_BEHAVIORS.map((name) => (
          <SettingRow key={name} label={t(`im.relay.behavior.${name}`)}>
            {(label) => (
              <Switch
                aria-labelledby={label}
                checked={behavior[name]}
                onCheckedChange={(isOn) => ask(hookControl.setTelegramBehavior({ [name]: isOn }))}
              />
            )}
          </SettingRow>
        ))}
    </>
  )
}
