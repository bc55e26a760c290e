/*
 * Writes a new host or changes one, in two steps: first the connection, through addHost or
 * updateHost, then the wishes for it, through setPreferences. The fields are kept as typed; check
 * names what is wrong with them, and save trims and parses them. For a host that is not managed
 * here, the connection is neither shown, checked nor written, and only the wishes are saved. A key
 * made in NewKeyDialog becomes the chosen key file of the form.
 */
import { parsePort, validateAgentProxyForm } from '@marnu/maker-shared/remoteHosts/agentProxy'
import {
  isHostAddress,
  isHostAlias,
  isRemoteUser,
  type RemoteHostInput,
  type RemoteHostList,
  type RemoteHostView,
  type SshLoginMethod,
} from '@marnu/maker-shared/remoteHosts/hosts'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Checkbox } from '../../ui/Checkbox'
import { Field, TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { Select } from '../../ui/Select'
import { AgentProxyFields, proxyFormOf } from './AgentProxyFields'
import { explainFailure, nameOf } from './hostWords'
import { KeyField } from './KeyField'
import { NewKeyDialog } from './NewKeyDialog'
import styles from './remoteHosts.module.css'

const { remoteSsh } = hostBridge

interface HostDialogProps {
  /** Without one, a new host is written. One of the user's own files keeps its connection. */
  readonly host: RemoteHostView | undefined
  /**
   * Runs after each write, so up to twice for one save; the list of the second write replaces that
   * of the first.
   */
  readonly onSaved: (list: RemoteHostList) => void
  readonly onClosed: () => void
}

export function HostDialog({ host, onSaved, onClosed }: HostDialogProps) {
  const t = useText()
  // This and the states below read the host on the first render only. A newer host in the props
  // does not overwrite what is being typed.
  const [alias, setAlias] = useState(host?.id ?? '')
  const [hostname, setHostname] = useState(host?.hostname ?? '')
  const [port, setPort] = useState(String(host?.port ?? 22))
  const [user, setUser] = useState(host?.user ?? '')
  const [login, setLogin] = useState<SshLoginMethod>(host?.authMethod ?? 'agent')
  /** Undefined: the one that the host has. */
  const [keyFile, setKeyFile] = useState<string | null | undefined>(host?.identityFileName ? undefined : null)
  const [displayName, setDisplayName] = useState(host?.displayName ?? '')
  const [autoConnect, setAutoConnect] = useState(host?.autoConnect ?? false)
  const [proxy, setProxy] = useState(() => proxyFormOf(host?.agentProxy))
  const [problems, setProblems] = useState<FormProblems<FieldName>>({})
  // Besides showing NewKeyDialog, its return to false makes KeyField read the keys again.
  const [isMakingKey, setMakingKey] = useState(false)
  /** The new host is there already; only the wishes for it may be missing still. */
  const [isWritten, setWritten] = useState(false)
  // A new host counts as ours too.
  const isOurs = !host || host.managedByMarnu

  // Spreading false adds nothing, so a form without mistakes gives an empty object. The alias
  // counts for a new host only, since an existing one keeps its id. A key is missing only when
  // keyFile is null; undefined means that the host's present file stays.
  const check = (): FormProblems<FieldName> => {
    // Outside the isOurs part, because the proxy is saved for hosts of the user's own files as
    // well.
    const checked = validateAgentProxyForm(proxy)
    return {
      ...(isOurs && {
        ...(!host && !isHostAlias(alias.trim()) && { alias: t('settings.remote.add.aliasInvalid') }),
        ...(!isHostAddress(hostname.trim()) && { hostname: t('settings.remote.add.hostnameInvalid') }),
        ...(!parsePort(port.trim()) && { port: t('settings.remote.add.agentProxyRemotePortInvalid') }),
        ...(!isRemoteUser(user.trim()) && { user: t('settings.remote.add.userInvalid') }),
        ...(login === 'key' && keyFile === null && { key: t('settings.remote.add.keyInvalid') }),
      }),
      ...(!checked.ok && { [checked.problem]: t(`settings.remote.add.${checked.problem}`) }),
    }
  }
  const save = async () => {
    // For a new host the trimmed alias becomes the id, and both writes below have to use the same
    // one.
    const id = host?.id ?? alias.trim()
    if (isOurs) {
      // An undefined keyFile leaves identityFile out of the input, while null is sent as such: the
      // first keeps what is there, the second names no file. A port that does not parse is already
      // reported by check, so 22 is a mere fallback.
      const input: RemoteHostInput = {
        ...{ hostname: hostname.trim(), port: parsePort(port.trim()) ?? 22, user: user.trim(), authMethod: login },
        ...(keyFile !== undefined && { identityFile: keyFile }),
      }
      // If addHost worked but setPreferences then failed, saving again must update the host, not
      // add it a second time. The function is called without its object, so neither of the two may
      // rely on this.
      onSaved(await (host || isWritten ? remoteSsh.updateHost : remoteSsh.addHost)(id, input))
      // Has to stand before the second write, whose failure would skip it. It also locks the alias
      // field, so that a second try reaches the same id.
      setWritten(true)
    }
    const checked = validateAgentProxyForm(proxy)
    const agentProxy = checked.ok ? checked.agentProxy : null
    // A new host without wishes needs no second write. An existing one gets it in any case, or
    // else cleared wishes would stay: an emptied display name goes out as null, and so does a
    // proxy that was switched off.
    if (host || displayName.trim() || autoConnect || agentProxy) {
      onSaved(await remoteSsh.setPreferences(id, { displayName: displayName.trim() || null, autoConnect, agentProxy }))
    }
  }
  return (
    <>
      <FormDialog
        title={host ? t('settings.remote.add.editTitle', { name: nameOf(host) }) : t('settings.remote.add.title')}
        width={520}
        cancelText={t('settings.remote.add.cancel')}
        saveText={t('settings.remote.add.save')}
        problems={problems}
        onProblems={setProblems}
        check={check}
        save={save}
        explain={(failure) => ({ other: explainFailure(t, failure) })}
        onClosed={onClosed}
      >
        {!host && (
          <TextField
            label={t('settings.remote.add.alias')}
            hint={t('settings.remote.add.aliasHint')}
            error={problems.alias}
            value={alias}
            onValueChange={setAlias}
            disabled={isWritten}
          />
        )}
        {isOurs && (
          <>
            <div className={styles.place}>
              <TextField
                label={t('settings.remote.add.hostname')}
                error={problems.hostname}
                value={hostname}
                onValueChange={setHostname}
              />
              <TextField
                label={t('settings.remote.add.port')}
                error={problems.port}
                inputMode="numeric"
                value={port}
                onValueChange={setPort}
              />
            </div>
            <TextField
              label={t('settings.remote.add.user')}
              error={problems.user}
              value={user}
              onValueChange={setUser}
            />
            <Field label={t('settings.remote.add.login')}>
              {(attributes) => (
                <Select
                  {...attributes}
                  value={login}
                  onValueChange={setLogin}
                  options={[
                    { value: 'agent', label: t('settings.remote.add.agent') },
                    { value: 'key', label: t('settings.remote.add.key') },
                  ]}
                />
              )}
            </Field>
            <KeyField
              error={problems.key}
              present={host?.identityFileName}
              chosen={keyFile}
              isOptional={login === 'agent'}
              isMaking={isMakingKey}
              onChoose={setKeyFile}
              onMake={() => setMakingKey(true)}
            />
          </>
        )}
        <TextField
          label={t('settings.remote.add.displayName')}
          placeholder={host?.id ?? alias}
          maxLength={100}
          value={displayName}
          onValueChange={setDisplayName}
        />
        <Checkbox label={t('settings.remote.add.autoConnect')} checked={autoConnect} onCheckedChange={setAutoConnect} />
        <AgentProxyFields form={proxy} problems={problems} onChange={setProxy} />
      </FormDialog>
      {isMakingKey && (
        <NewKeyDialog
          onMade={({ privateKeyPath }) => setKeyFile(privateKeyPath)}
          onClosed={() => setMakingKey(false)}
        />
      )}
    </>
  )
}

/**
 * The last three are the problems that validateAgentProxyForm reports. check uses them both as the
 * key of the field and as the end of the text's name, so renaming one means changing all these
 * places.
 */
type FieldName =
  | 'alias'
  | 'hostname'
  | 'port'
  | 'user'
  | 'key'
  | 'agentProxyAddrInvalid'
  | 'agentProxyRemotePortInvalid'
  | 'agentProxyUrlInvalid'
