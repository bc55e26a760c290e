/*
 * Shows one provider's page and runs the actions in its menu. The provider prop is the source for
 * nearly everything here: how it is reached, who shared it and whether its login holds decide
 * which sections appear and which menu entries are offered. Actions go out through hostBridge, and
 * the page keeps no copy of the provider, so a change shows once the parent passes a new one.
 * Actions that take the provider away end in the onBack callback, which menuEntries receives under
 * another name.
 */
import { type ProviderView, shareIdOf } from '@marnu/maker-shared/channels'
import { runtimeOfProvider } from '@marnu/maker-shared/channels/localModels'
import { Ellipsis, LogOut, RotateCw, Trash2 } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { LOCAL_LOGINS } from '../../common/localLogins'
import { addressesOf } from '../../common/ProviderLogo'
import { planName } from '../../common/quota/subscriptions'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useAgent } from '../../stores/agents'
import { describeFailure, type Translate, useText } from '../../texts'
import { confirm } from '../../ui/confirm'
import { IconButton } from '../../ui/IconButton'
import { Menu, type MenuEntry } from '../../ui/Menu'
import { notices } from '../../ui/notices'
import { Switch } from '../../ui/Switch'
import { ConnectionSettings } from './ConnectionSettings'
import { LendProvider } from './LendProvider'
import { LoginAgain } from './LoginAgain'
import { ManagedRuntime } from './localModels/ManagedRuntime'
import { setSuspended } from './ProviderList'
import { ProviderMark } from './ProviderMark'
import { ModelList } from './ProviderModelList'
import { addressOf, hostOf, isLocalLogin, markOf } from './providerState'
import styles from './providers.module.css'
import { StandIns } from './StandIns'
import { SubpageHeader } from './SubpageHeader'
import { SubscriptionLimits } from './SubscriptionLimits'
import { leaveShare } from './shares/leaveShare'
import { SharedWith } from './shares/SharedWith'
import { useCustomProvider } from './useCustomProvider'
import { useEscapeToParent } from './useProviderPlace'

interface ProviderDetailProps {
  readonly provider: ProviderView
  /** A link led to this model. */
  readonly searched: string | undefined
  /**
   * Runs for the back button and Escape, and also after the provider has been removed, left or
   * signed out of.
   */
  readonly onBack: () => void
}

/** Everything about one provider: on or off, its models, and how it is reached. */
export function ProviderDetail({ provider, searched, onBack }: ProviderDetailProps) {
  const t = useText()
  const custom = useCustomProvider(provider)
  // Set only when the provider's id is in LOCAL_LOGINS. Its fields are spread last into
  // LoginAgain, so its program replaces the provider name passed before it. Without an entry, the
  // spread of undefined adds nothing.
  const login = LOCAL_LOGINS.find(({ providerId }) => providerId === provider.id)
  const runtime = runtimeOfProvider(provider.id)
  // Kept here and not in ModelList because the menu entry and the list's own button start the same
  // refresh, and the list shows progress for both.
  const [isRefreshing, setRefreshing] = useState(false)
  useEscapeToParent(onBack)
  // Only Claude Code itself knows whose login it has.
  useAgent(provider.id === 'anthropic' ? 'claude-code' : undefined)

  // Catches its own failure and turns it into a notice, so callers can start it without awaiting
  // it. The finally block ends the busy state after a failure too; otherwise the spinner would
  // stay.
  const refresh = async () => {
    setRefreshing(true)
    try {
      await hostBridge.maker.refreshProviderModels(provider.id)
    } catch (failure) {
      notices.error(describeFailure(failure))
    } finally {
      setRefreshing(false)
    }
  }
  // Without agents this is false, which React renders as nothing. A runtime still gets its
  // ManagedRuntime frame then, only with no list inside.
  const models = provider.agents.length > 0 && (
    <ModelList
      provider={provider}
      custom={custom}
      searched={searched}
      isRefreshing={isRefreshing}
      onRefresh={refresh}
    />
  )
  return (
    <>
      <SubpageHeader
        title={provider.name}
        text={
          provider.sharedBy
            ? t(`providerShare.received.${provider.sharedBy.isPaused ? 'isPaused' : 'by'}`, {
                name: provider.sharedBy.name,
              })
            : login || provider.subscriptionAccount?.email
              ? loginText(t, provider, login?.program ?? provider.name)
              : provider.agents.length
                ? hostOf(addressOf(provider))
                : t('media.models.title')
        }
        mark={<ProviderMark name={provider.name} kind={markOf(provider)} addresses={addressesOf(provider)} />}
        backLabel={t('settings.providers.all')}
        onBack={onBack}
      >
        <Menu align="end" entries={menuEntries(t, provider, refresh, onBack)}>
          <IconButton label={t('settings.providers.detail.more')} icon={<Ellipsis size={16} />} />
        </Menu>
        <Switch
          aria-label={t('settings.providers.detail.inUse')}
          checked={!provider.suspended}
          onCheckedChange={(on) => void setSuspended(provider, !on)}
        />
      </SubpageHeader>
      {provider.auth.method === 'oauth' && (!provider.connected || provider.loginRefused) && (
        <LoginAgain
          providerId={provider.id}
          program={provider.name}
          hasCode={provider.hasCodeLogin ?? false}
          {...login}
        />
      )}
      {login && provider.connected && <SubscriptionLimits providerId={provider.id} />}
      {runtime ? <ManagedRuntime kind={runtime}>{models}</ManagedRuntime> : models}
      <StandIns provider={provider} />
      {!provider.sharedBy && <LendProvider provider={provider} />}
      {!provider.sharedBy && <SharedWith provider={provider} />}
      {!isLocalLogin(provider) && !runtime && provider.auth.method !== 'managed' && !provider.sharedBy && (
        <ConnectionSettings provider={provider} custom={custom} />
      )}
    </>
  )
}

/**
 * The order of the checks matters: a provider that is not connected reads as signed out even if
 * loginRefused is set as well. Only a connected, accepted login gets as far as the account text,
 * which names the email where there is one and the program otherwise.
 */
function loginText(t: Translate, provider: ProviderView, program: string): ReactNode {
  const { subscriptionAccount, connected, loginRefused } = provider
  if (!connected) return t('settings.providers.state.signedOut')
  if (loginRefused) return <span className={styles.warning}>{t('settings.providers.state.refused')}</span>
  const { email } = subscriptionAccount ?? {}
  const signedIn = email
    ? t('settings.providers.login.account', { email })
    : t('settings.providers.choose.found', { program })
  // The filter drops an absent plan name, so the separator appears only between two texts: account
  // and plan give "account · plan", an account alone gives "account".
  return [signedIn, planName(provider)].filter(Boolean).join(' · ')
}

/**
 * Asks for the current list of received shares, because the page knows only the provider id and
 * leaveShare needs the whole share.
 */
const leaveProvider = (t: Translate, providerId: string, onDone: () => void) =>
  tellFailure(async () => {
    const { received } = await hostBridge.providerShare.command({ action: 'list' })
    const share = received.find(({ shareId }) => shareId === shareIdOf(providerId))
    // A share that is no longer listed counts as left, so the page closes without asking
    // leaveShare. If leaveShare gives a falsy result, the page stays open.
    if (!share || (await leaveShare(t, share))) onDone()
  })

/**
 * Serves logins of local programs and any other provider that isLocalLogin accepts. One without an
 * entry in LOCAL_LOGINS goes by its own name, and its question carries the text about removing
 * instead of signing out.
 */
async function signOutOf(t: Translate, { id, name }: ProviderView, onDone: () => void): Promise<void> {
  const login = LOCAL_LOGINS.find(({ providerId }) => providerId === id)
  const program = login?.program ?? name
  const confirmed = await confirm({
    title: t('settings.providers.login.signOutQuestion', { program }),
    description: t(login ? 'settings.providers.login.signOutText' : 'settings.providers.login.removeText', { program }),
    confirmText: t('settings.providers.login.signOut'),
  })
  if (!confirmed) return
  // onDone comes after the awaited logout inside the same callback, so a rejected logout leaves
  // the user on the page.
  await tellFailure(async () => {
    await hostBridge.maker.providerOAuthLogout(id)
    onDone()
  })
}

/**
 * The cases are tested from the most special to the most general, and the first match returns. A
 * shared provider can only be left, whatever its auth method; a managed one can only be refreshed;
 * a local login can be signed out of while connected. Only what remains can be removed.
 */
function menuEntries(t: Translate, provider: ProviderView, refresh: () => void, onRemoved: () => void): MenuEntry[] {
  const refreshEntry = {
    label: t('settings.providers.detail.refresh'),
    icon: <RotateCw size={14} />,
    onSelect: refresh,
  }
  if (provider.sharedBy) {
    const leave = () => leaveProvider(t, provider.id, onRemoved)
    return [{ label: t('providerShare.received.leave'), icon: <LogOut size={14} />, danger: true, onSelect: leave }]
  }
  // It comes with the account and goes with it.
  if (provider.auth.method === 'managed') return [refreshEntry]
  if (isLocalLogin(provider)) {
    const signOut = () => signOutOf(t, provider, onRemoved)
    const signOutEntry = { label: t('settings.providers.login.signOut'), icon: <LogOut size={14} />, onSelect: signOut }
    return provider.connected ? [refreshEntry, { kind: 'separator' }, signOutEntry] : [refreshEntry]
  }
  // Reached for providers that are neither shared, managed nor a local login. An oauth provider
  // can still be among them, hence the choice between two descriptions.
  const remove = async () => {
    const confirmed = await confirm({
      title: t('settings.providers.detail.removeQuestion', { name: provider.name }),
      description: t(
        provider.auth.method === 'oauth'
          ? 'settings.providers.login.removeText'
          : 'settings.providers.detail.removeText',
      ),
      confirmText: t('settings.providers.detail.remove'),
      destructive: true,
    })
    if (!confirmed) return
    await tellFailure(async () => {
      // The two kinds are undone by different calls: a builtin provider loses its key, while any
      // other source is disconnected as a custom provider.
      if (provider.source === 'builtin') await hostBridge.maker.removeBuiltinApiKey(provider.id)
      else await hostBridge.maker.disconnectCustomProvider(provider.id)
      onRemoved()
    })
  }
  // The models of a runtime are followed anyway.
  const canRefresh = !runtimeOfProvider(provider.id)
  // The separator belongs to the refresh entry, so both are left out together and the menu of a
  // runtime does not begin with a line.
  return [
    ...(canRefresh ? [refreshEntry, { kind: 'separator' } as const] : []),
    { label: t('settings.providers.detail.remove'), icon: <Trash2 size={14} />, danger: true, onSelect: remove },
  ]
}
