/*
 * Shows the relay's services and, once one of them is on, the folders that chats may work in, with
 * a model per folder, the permission mode and a default folder. `useRelay` supplies the snapshot
 * that all of it is drawn from. Each change calls the host, which answers with a whole new
 * snapshot, and `accept` puts that in place of the old one. Controls therefore show what the host
 * last reported, not what was just clicked. The provider rows and `ModelChoice` get the same
 * `ask`, so their changes take this path too.
 */
import { HOOK_MODES, type HookControlSnapshot, type HookModel } from '@marnu/maker-shared/hookControl'
import { Fragment } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { pickOnce } from '../../common/pickOnce'
import { showFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Select } from '../../ui/Select'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { RelayProviderRows } from './RelayProviderRows'
import { useRelay } from './useRelay'

/**
 * Stands for "no default folder" in the select, whose values are strings; it is turned back into
 * null before the host is called.
 */
const NO_FOLDER = '-'
/**
 * Stands for "no model of its own". It can't equal a model's key, since `keyOf` puts a slash into
 * each.
 */
const SAME = '-'

/** The company's relay for chats. An account whose cloud has none sees nothing of it. */
export function RelaySettings() {
  const t = useText()
  const { relay, offered, accept } = useRelay()
  // Covers both a relay not yet known and one without services. Hooks have to stay above this
  // return, or their number would change between renders.
  if (!relay?.providers.length) return null
  const { providers, workspaces, models, mode, lifecycleAnnouncement } = relay
  // Sends a failed call to `showFailure` and leaves the last snapshot in place, so a switch whose
  // change failed still shows the former value.
  const ask = (question: Promise<HookControlSnapshot>) => void question.then(accept, showFailure)
  // Doesn't go through `ask`, because the host call needs the picked path first. Without a path
  // nothing changes. Failures of the dialog or of the host reach the `catch` at the button.
  const addFolder = async () => {
    const { path } = await pickOnce(() => hostBridge.dialog.showOpenDirectory({}))
    if (path) accept(await hostBridge.hookControl.addWorkspace(path))
  }
  // One enabled service is enough to show the folders, as they are shared by the services.
  const isOn = providers.some(({ enabled }) => enabled)
  // Undefined while this service is off, which hides the row for its default folder.
  const x = providers.find(({ provider, enabled }) => provider === 'x' && enabled)
  // The keys of `workspaces` are the folder names; they also index `models` and serve as values of
  // the default folder's select.
  const names = Object.keys(workspaces)
  return (
    <>
      <SettingGroup title={t('im.relay.title')} hint={t('im.relay.hint')}>
        {providers.map((view) => (
          <Fragment key={view.provider}>
            <RelayProviderRows view={view} ask={ask} />
            {view.provider === 'slack' && view.enabled && (
              <SettingRow label={t('im.relay.lifecycle')}>
                {(label) => (
                  <Switch
                    aria-labelledby={label}
                    checked={lifecycleAnnouncement}
                    onCheckedChange={(isTold) => ask(hostBridge.hookControl.setLifecycleAnnouncement(isTold))}
                  />
                )}
              </SettingRow>
            )}
          </Fragment>
        ))}
      </SettingGroup>
      {isOn && (
        <SettingGroup
          title={t('im.relay.folders')}
          hint={t('im.relay.foldersHint')}
          action={<Button onClick={() => void addFolder().catch(showFailure)}>{t('im.relay.addFolder')}</Button>}
        >
          {Object.entries(workspaces).map(([name, folder]) => (
            <SettingRow key={name} label={name} hint={folder}>
              {() => (
                <>
                  <ModelChoice name={name} chosen={models[name]} offered={offered} ask={ask} />
                  <Button
                    aria-label={t('im.relay.removeFolder', { name })}
                    onClick={() => ask(hostBridge.hookControl.removeWorkspace(name))}
                  >
                    {t('im.settings.remove')}
                  </Button>
                </>
              )}
            </SettingRow>
          ))}
          <SettingRow label={t('im.relay.mode')}>
            {(label) => (
              <Select
                aria-labelledby={label}
                value={mode}
                options={HOOK_MODES.map((value) => ({ value, label: t(`composer.permission.${value}`) }))}
                onValueChange={(value) => ask(hostBridge.hookControl.setMode(value))}
              />
            )}
          </SettingRow>
          {x && names.length > 0 && (
            <SettingRow label={t('im.relay.folderOf')} hint={t('im.relay.about.x')}>
              {(label) => (
                <Select
                  aria-labelledby={label}
                  value={x.defaultWorkspace ?? NO_FOLDER}
                  options={[
                    { value: NO_FOLDER, label: t('im.relay.noFolder') },
                    ...names.map((name) => ({ value: name, label: name })),
                  ]}
                  onValueChange={(name) =>
                    ask(hostBridge.hookControl.setDefaultWorkspace('x', name === NO_FOLDER ? null : name))
                  }
                />
              )}
            </SettingRow>
          )}
        </SettingGroup>
      )}
    </>
  )
}

interface ModelChoiceProps {
  readonly name: string
  /**
   * Undefined for a folder without a model of its own; the select then shows `SAME`.
   */
  readonly chosen: Pick<HookModel, 'agentKind' | 'model'> | undefined
  /**
   * Empty until the host has listed its models, and it stays empty if that fails. The choice is
   * hidden meanwhile.
   */
  readonly offered: readonly HookModel[]
  readonly ask: (question: Promise<HookControlSnapshot>) => void
}

/**
 * Joins the pair into one string for the select. Keys are compared whole and never split, so a
 * slash within a model's name does no harm: kind `a` with model `b/c` gives `a/b/c`.
 */
const keyOf = ({ agentKind, model }: Pick<HookModel, 'agentKind' | 'model'>) => `${agentKind}/${model}`

function ModelChoice({ name, chosen, offered, ask }: ModelChoiceProps) {
  const t = useText()
  if (!offered.length) return null
  return (
    <Select
      aria-label={t('im.relay.model', { name })}
      value={chosen ? keyOf(chosen) : SAME}
      options={[
        { value: SAME, label: t('im.relay.sameModel') },
        ...offered.map((model) => ({ value: keyOf(model), label: `${model.name} · ${AGENT_NAMES[model.agentKind]}` })),
      ]}
      onValueChange={(key) => {
        // `SAME` matches no key, so nothing is found, both fields come out undefined and the host
        // gets null. A real key yields its entry, of which just the kind and the model are sent.
        const found = offered.find((model) => keyOf(model) === key)
        const { agentKind, model } = found ?? {}
        ask(hostBridge.hookControl.setModel(name, agentKind && model ? { agentKind, model } : null))
      }}
    />
  )
}
