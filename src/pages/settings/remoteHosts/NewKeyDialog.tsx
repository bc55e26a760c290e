/*
 * Makes a key pair in a form, then swaps the form for a second dialog with the public key to copy.
 * The new key passes through two places: save puts it into a ref, and the closing form moves it
 * from there into state, which brings up the second dialog. If no key was made, closing the form
 * closes the whole thing.
 */
import type { GeneratedSshKey } from '@marnu/maker-shared/remoteHosts/hosts'
import { useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { copyText } from '../../ui/copyText'
import { Dialog } from '../../ui/Dialog'
import { TextArea, TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { notices } from '../../ui/notices'
import { useDialogExit } from '../../ui/useDialogExit'

/** OpenSSH takes no shorter one. */
const MIN_PASSPHRASE_LENGTH = 5

interface NewKeyDialogProps {
  /**
   * Runs as soon as the key exists, while onClosed follows only after the user leaves the second
   * dialog.
   */
  readonly onMade: (key: GeneratedSshKey) => void
  readonly onClosed: () => void
}

/** Makes a key pair, and shows what a host has to know of it. */
export function NewKeyDialog({ onMade, onClosed }: NewKeyDialogProps) {
  const t = useText()
  const [name, setName] = useState('')
  const [passphrase, setPassphrase] = useState('')
  const [problems, setProblems] = useState<FormProblems<'passphrase'>>({})
  // A ref and not a state, because setting it must not render: the form would be replaced before
  // it has closed.
  const newKey = useRef<GeneratedSshKey>(undefined)
  /** Shown once the form has closed. */
  const [made, setMade] = useState<GeneratedSshKey>()
  // Has to stay below all the hooks, since React needs the same ones on each render.
  if (made) return <MadeKey made={made} onClosed={onClosed} />
  // An empty passphrase is allowed and makes check pass; one of 1 to 4 characters is refused, and
  // 5 are enough.
  return (
    <FormDialog
      title={t('settings.remote.keys.newTitle')}
      width={440}
      cancelText={t('settings.remote.add.cancel')}
      saveText={t('settings.remote.keys.make')}
      problems={problems}
      onProblems={setProblems}
      check={() =>
        passphrase && passphrase.length < MIN_PASSPHRASE_LENGTH
          ? { passphrase: t('settings.remote.keys.passphraseShort') }
          : {}
      }
      save={async () => {
        // The name is trimmed but the passphrase is not, as spaces may belong to it. If this call
        // fails, the ref stays empty and closing the form shows no key.
        const key = await hostBridge.remoteSsh.generateKey(name.trim(), passphrase)
        onMade(key)
        newKey.current = key
      }}
      onClosed={() => (newKey.current ? setMade(newKey.current) : onClosed())}
    >
      <TextField
        label={t('settings.remote.keys.name')}
        value={name}
        onValueChange={setName}
        placeholder="marnu"
        maxLength={80}
      />
      <TextField
        label={t('settings.remote.keys.passphrase')}
        hint={t('settings.remote.keys.newPassphraseHint')}
        error={problems.passphrase}
        type="password"
        autoComplete="off"
        value={passphrase}
        onValueChange={setPassphrase}
      />
    </FormDialog>
  )
}

/**
 * Shows only the public half and the path of its file. The text can be selected but not changed,
 * so its change handler does nothing.
 */
function MadeKey({ made, onClosed }: { readonly made: GeneratedSshKey; readonly onClosed: () => void }) {
  const t = useText()
  const exit = useDialogExit()
  // Either outcome ends in a notice, so callers need not handle a failure.
  const copy = () =>
    copyText(made.pubkeyContent).then(
      () => notices.success(t('settings.remote.keys.copied')),
      () => notices.error(t('chat.copyFailed')),
    )
  // The button hands onClosed to exit.close instead of calling it, which leaves the moment of
  // unmounting to the dialog.
  return (
    <Dialog
      exit={exit}
      title={t('settings.remote.keys.made')}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => void copy()}>{t('settings.remote.keys.copy')}</Button>
          <Button variant="primary" onClick={() => exit.close(onClosed)}>
            {t('settings.remote.keys.done')}
          </Button>
        </>
      }
    >
      <TextArea
        label={made.pubkeyPath}
        hint={t('settings.remote.keys.madeText')}
        readOnly
        value={made.pubkeyContent}
        onValueChange={() => undefined}
      />
    </Dialog>
  )
}
