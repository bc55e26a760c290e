/*
 * Lets the user give the hub a token, or take it back, and shows how the hub answered to the one
 * it has. The kind of access decides what is there: the input unless signed in, the button unless
 * signed out, so both for a refused token or an unreachable hub. Each change goes through keep,
 * and onChanged lets the parent supply the new access.
 */
import type { HubAccess } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { tellFailure } from '../../../common/tellFailure'
import { visibleText } from '../../../common/visibleText'
import { hostBridge } from '../../../host'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { TextInput } from '../../../ui/Field'
import { notices } from '../../../ui/notices'
import { SettingRow } from '../../../ui/SettingRow'
import styles from '../skills.module.css'

interface HubTokenProps {
  readonly access: HubAccess
  readonly onChanged: () => void
}

/** Tells the hub who the user is. */
export function HubToken({ access, onChanged }: HubTokenProps) {
  const t = useText()
  const [draft, setDraft] = useState('')
  /** Each takes the button away that had the focus. */
  const [signOuts, setSignOuts] = useState(0)

  // Null takes the token away. When the host throws, the steps after the call are skipped: the
  // draft stays in the field and onChanged isn't called.
  const keep = (token: string | null) =>
    tellFailure(async () => {
      const isKept = await hostBridge.skillhub.setToken(token)
      if (!isKept) notices.warning(t('skills.hub.tokenNotKept'))
      // Also keeps a later blur from sending the same token again, as finish passes over an empty
      // draft.
      setDraft('')
      onChanged()
    })
  const signOut = async () => {
    await keep(null)
    // The new count is the key of the input, so it is mounted anew and takes the focus. Without
    // that, an input that was already there, as after a refusal, wouldn't react to autoFocus.
    setSignOuts(signOuts + 1)
  }
  const finish = () => {
    // Enter only blurs the input, so this runs once for either way of finishing. A blank draft
    // changes nothing; signing out takes the button.
    if (draft.trim()) void keep(draft.trim())
  }
  const { kind } = access
  return (
    <SettingRow
      label={t('skills.hub.token')}
      hint={
        kind === 'signed-in'
          ? t('skills.hub.signedIn', { name: visibleText(access.identity.name) })
          : t(kind === 'unreachable' ? 'skills.failures.unreachable' : 'skills.hub.tokenHint')
      }
      error={kind === 'refused' ? t('skills.hub.tokenRefused') : undefined}
    >
      {(label) => (
        <>
          {kind !== 'signed-in' && (
            <TextInput
              key={signOuts}
              autoFocus={signOuts > 0}
              type="password"
              aria-labelledby={label}
              aria-invalid={kind === 'refused'}
              className={styles.address}
              value={draft}
              onValueChange={setDraft}
              onBlur={finish}
              onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
            />
          )}
          {/* With a token that it refuses, a hub shows nothing at all. */}
          {kind !== 'signed-out' && <Button onClick={() => void signOut()}>{t('skills.hub.signOut')}</Button>}
        </>
      )}
    </SettingRow>
  )
}
