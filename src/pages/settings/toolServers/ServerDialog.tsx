/*
 * Edits a tool server or makes a new one, depending on whether a server is passed in. The fields
 * are drafts held in the dialog; check looks at the name and the address, save builds the input
 * from all drafts, and explain puts a failed save to the field it concerns. Stored secrets are not
 * at hand here, only the fact that they exist, so the input has to tell apart a secret that stays,
 * one that is replaced and one that is removed.
 */
import {
  type CustomToolServer,
  type CustomToolServerInput,
  TOOL_SERVER_TRANSPORTS,
  type ToolServerTransport,
} from '@marnu/maker-shared/channels'
import { isToolServerName } from '@marnu/maker-shared/toolServerNames'
import { X } from 'lucide-react'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Field, TextField, TextInput } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import { Select } from '../../ui/Select'
import styles from './toolServers.module.css'

interface HeaderDraft {
  /**
   * Identifies the row while its name is edited, when names may be empty or twice the same.
   */
  readonly key: number
  readonly name: string
  /**
   * Empty for a kept header until the user types a new value.
   */
  readonly value: string
  /** The store has a value for it, which the page never sees. */
  readonly isKept: boolean
}

interface ServerDialogProps {
  /**
   * Undefined for a new server; this also decides between create and update.
   */
  readonly server: CustomToolServer | undefined
  readonly onSaved: () => void
  readonly onClosed: () => void
}

export function ServerDialog({ server, onSaved, onClosed }: ServerDialogProps) {
  const t = useText()
  const [name, setName] = useState(server?.name ?? '')
  const [url, setUrl] = useState(server?.url ?? '')
  const [transport, setTransport] = useState<ToolServerTransport>(server?.transport ?? 'http')
  // Starts empty even if a token is stored; the hint below the field tells that there is one.
  const [token, setToken] = useState('')
  // Only a note for the next save. Cancelling leaves the stored token as it was.
  const [isTokenCleared, clearToken] = useState(false)
  // Headers from the store start as kept, with their position as the key: two names give the keys
  // 0 and 1.
  const [headers, setHeaders] = useState<readonly HeaderDraft[]>(
    (server?.headerNames ?? []).map((header, key) => ({ key, name: header, value: '', isKept: true })),
  )
  const [errors, setErrors] = useState<FormProblems<'name' | 'url'>>({})
  const hasToken = server?.hasToken && !isTokenCleared

  // A test that passes spreads false, which adds nothing, so an empty object means no problems.
  // The texts are trimmed here just as in save, so what is checked is what is sent.
  const check = () => ({
    ...(!isToolServerName(name.trim()) && { name: t('toolServers.nameWrong') }),
    ...(!isAddress(url.trim()) && { url: t('toolServers.addressWrong') }),
  })
  const save = async () => {
    // Headers with a blank name are dropped. A kept header with an empty value is sent by name
    // alone, while a new one sends its value even if empty. For the token there are three cases: a
    // typed one is sent and wins over clearing, a cleared one is sent as null, and otherwise the
    // key is absent.
    const input: CustomToolServerInput = {
      name: name.trim(),
      url: url.trim(),
      transport,
      headers: headers
        .filter((header) => header.name.trim())
        .map((header) => ({
          name: header.name.trim(),
          ...((header.value || !header.isKept) && { value: header.value }),
        })),
      ...(token.trim() ? { token } : isTokenCleared && { token: null }),
    }
    const { toolServers } = hostBridge
    const saved = server ? await toolServers.update(server.id, input) : await toolServers.create(input)
    // The server itself is saved even then, so this is a warning and not an error, and onSaved
    // still follows.
    if (saved && !saved.isSecretKept) notices.warning(t('toolServers.notKept', { name: input.name }))
    onSaved()
  }
  // Gives the message to the name field only for a name that exists already; undefined says that
  // no field is to blame.
  const explain = (failure: unknown) =>
    extractIpcError(failure)?.code === 'ALREADY_EXISTS' ? { name: t('toolServers.taken') } : undefined
  // Works on the latest headers by key, not by position. Editing a name also sets isKept to false,
  // so from then on the value is sent as it stands and the field no longer says that one is
  // stored.
  const change = (key: number, part: Partial<HeaderDraft>) =>
    setHeaders((before) => before.map((header) => (header.key === key ? { ...header, ...part } : header)))
  // The new key is one above the last, or 0 in an empty list. Rows are only ever added at the end,
  // so the last key is the highest: after removing 1 from 0, 1, 2 the next is 3, where counting
  // the rows would give 2 a second time.
  const addHeader = () =>
    setHeaders((before) => [...before, { key: (before.at(-1)?.key ?? -1) + 1, name: '', value: '', isKept: false }])

  return (
    <FormDialog
      title={server ? t('toolServers.editTitle', { name: server.name }) : t('toolServers.addTitle')}
      width={520}
      cancelText={t('toolServers.cancel')}
      saveText={t('toolServers.save')}
      problems={errors}
      onProblems={setErrors}
      check={check}
      save={save}
      explain={explain}
      onClosed={onClosed}
    >
      <TextField
        label={t('toolServers.name')}
        hint={t('toolServers.nameHint')}
        error={errors.name}
        value={name}
        onValueChange={setName}
        spellCheck={false}
      />
      <TextField
        label={t('toolServers.address')}
        error={errors.url}
        value={url}
        onValueChange={setUrl}
        placeholder="https://example.com/mcp"
        spellCheck={false}
      />
      <Field label={t('toolServers.transport')}>
        {(attributes) => (
          <Select
            {...attributes}
            value={transport}
            onValueChange={setTransport}
            options={TOOL_SERVER_TRANSPORTS.map((value) => ({ value, label: t(`toolServers.${value}`) }))}
          />
        )}
      </Field>
      <TextField
        label={t('toolServers.token')}
        hint={t(hasToken ? 'toolServers.tokenKept' : 'toolServers.tokenHint')}
        type="password"
        autoComplete="off"
        value={token}
        onValueChange={setToken}
      />
      {hasToken && !token && (
        <Button className={styles.inline} onClick={() => clearToken(true)}>
          {t('toolServers.clearToken')}
        </Button>
      )}
      <fieldset className={styles.headers}>
        <legend>{t('toolServers.headers')}</legend>
        {headers.map((header) => (
          <div key={header.key} className={styles.header}>
            <TextInput
              aria-label={t('toolServers.headerName')}
              placeholder={t('toolServers.headerName')}
              value={header.name}
              onValueChange={(next) => change(header.key, { name: next, isKept: false })}
              spellCheck={false}
            />
            <TextInput
              aria-label={t('toolServers.headerValue')}
              placeholder={t(header.isKept ? 'toolServers.valueKept' : 'toolServers.headerValue')}
              value={header.value}
              onValueChange={(value) => change(header.key, { value })}
              spellCheck={false}
            />
            <IconButton
              label={t('toolServers.removeHeader', { name: header.name })}
              icon={<X size={15} />}
              onClick={() => setHeaders((before) => before.filter(({ key }) => key !== header.key))}
            />
          </div>
        ))}
        <Button className={styles.inline} onClick={addHeader}>
          {t('toolServers.addHeader')}
        </Button>
      </fieldset>
    </FormDialog>
  )
}

function isAddress(text: string): boolean {
  // The constructor throws on a text it cannot parse, so that is asked first; a text without a
  // scheme already fails there. The protocol includes its colon and is in lower case after
  // parsing. A user name or password within the address is refused.
  const url = URL.canParse(text) ? new URL(text) : undefined
  return url !== undefined && /^https?:$/.test(url.protocol) && !url.username && !url.password
}
