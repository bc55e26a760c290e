/*
 * Lists the user's SSH keys and offers to make a new one or to give one to the agent. Both dialogs
 * hang on a state of the list, and each success reads the keys again, as the list is not changed
 * in place. That way the button of a key vanishes once the fresh answer says that it is in the
 * agent.
 */
import { baseName } from '@marnu/maker-shared/paths'
import type { LocalSshKey } from '@marnu/maker-shared/remoteHosts/hosts'
import { useState } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { describeKey } from './keyChoice'
import { NewKeyDialog } from './NewKeyDialog'
import styles from './remoteHosts.module.css'

const { remoteSsh } = hostBridge

/** The user's own keys, which let them into hosts. */
export function KeyList() {
  const t = useText()
  // The keys are undefined until an answer is there, so the note about having none appears only
  // for a list that is really empty.
  const { answer: keys, failure, read } = useHostAnswer(remoteSsh.listKeys)
  // The key whose dialog is open; undefined closes it.
  const [given, setGiven] = useState<LocalSshKey>()
  const [isMaking, setMaking] = useState(false)
  return (
    <SettingGroup
      title={t('settings.remote.keys.title')}
      hint={t('settings.remote.keys.hint')}
      action={<Button onClick={() => setMaking(true)}>{t('settings.remote.add.newKey')}</Button>}
    >
      {failure && (
        <p role="alert" className={styles.problem}>
          {failure}
        </p>
      )}
      {keys?.length === 0 && <p className={styles.note}>{t('settings.remote.add.noKey')}</p>}
      {keys?.map((key) => (
        <SettingRow key={key.privateKeyPath} label={baseName(key.privateKeyPath)} hint={describeKey(t, key)}>
          {(label) =>
            !key.inAgent && (
              <Button aria-describedby={label} onClick={() => setGiven(key)}>
                {t('settings.remote.keys.give')}
              </Button>
            )
          }
        </SettingRow>
      ))}
      {isMaking && <NewKeyDialog onMade={() => void read()} onClosed={() => setMaking(false)} />}
      {given && <GiveKeyDialog given={given} onGiven={read} onClosed={() => setGiven(undefined)} />}
    </SettingGroup>
  )
}

interface GiveKeyDialogProps {
  readonly given: LocalSshKey
  /**
   * Awaited as a part of saving, so the save ends only after the keys are read again.
   */
  readonly onGiven: () => Promise<void>
  readonly onClosed: () => void
}

/**
 * A refusal by the agent travels as an exception: save throws it, and explain sets its text beside
 * the passphrase field.
 */
function GiveKeyDialog({ given, onGiven, onClosed }: GiveKeyDialogProps) {
  const t = useText()
  const [passphrase, setPassphrase] = useState('')
  const [problems, setProblems] = useState<FormProblems<'passphrase'>>({})
  // check finds no fault with any input, not even with an empty passphrase, because a key may have
  // none. Whether it fits shows only when the key is given.
  return (
    <FormDialog
      title={t('settings.remote.keys.giveTitle', { name: baseName(given.privateKeyPath) })}
      width={440}
      cancelText={t('settings.remote.add.cancel')}
      saveText={t('settings.remote.keys.giveButton')}
      problems={problems}
      onProblems={setProblems}
      check={() => ({})}
      save={async () => {
        // A refusal comes back as a value, while other failures reject.
        const refusal = await remoteSsh.addKeyToAgent(given.privateKeyPath, passphrase)
        // Without this throw a refusal would pass for a success. The reason is the end of the
        // text's name, and the hint is filled into that text.
        if (refusal) throw new KeyRefused(t(`settings.remote.keys.failure.${refusal.reason}`, { hint: refusal.hint }))
        // Reached only when the agent took the key.
        await onGiven()
      }}
      explain={(failure) => (failure instanceof KeyRefused ? { passphrase: failure.message } : undefined)}
      onClosed={onClosed}
    >
      <TextField
        label={t('settings.remote.keys.passphrase')}
        hint={t('settings.remote.keys.passphraseHint')}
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
 * Marks a failure whose message is already a text for the user. explain tells it by its class from
 * the others, for which it returns undefined.
 */
class KeyRefused extends Error {}
