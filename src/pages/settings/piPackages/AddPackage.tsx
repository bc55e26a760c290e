/*
 * Offers a form for adding a pi package, from typed text or from a folder picked in a dialog.
 * Picking a folder merely fills the text field; installing starts when the form is submitted. An
 * installed package goes to the parent through `onAdded`, and what went wrong stays at the field.
 */
import type { PiPackage } from '@marnu/maker-shared/channels'
import { FolderOpen } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import { pickOnce } from '../../common/pickOnce'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Field, TextInput } from '../../ui/Field'
import { IconButton } from '../../ui/IconButton'
import { describePiPackageFailure } from './describePiPackageFailure'
import styles from './piPackages.module.css'

export function AddPackage({ onAdded }: { readonly onAdded: (found: PiPackage) => void }) {
  const t = useText()
  const [source, setSource] = useState('')
  const [error, setError] = useState<string>()
  const [isAdding, setIsAdding] = useState(false)

  const add = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // Enter in the text field submits as well, so a second run is kept out here. Blank input is
    // ignored, while other input is passed on as typed, spaces included.
    if (!source.trim() || isAdding) return
    setError(undefined)
    setIsAdding(true)
    try {
      const result = await hostBridge.piPackages.install(source)
      // A refusal arrives as a result with its own wording, a broken call as an exception; both
      // end up at the field. The text is emptied on success alone, so after a failure the user can
      // correct it.
      if (result.ok) {
        setSource('')
        onAdded(result.package)
      } else setError(describePiPackageFailure(t, result))
    } catch (failure) {
      setError(describeFailure(failure))
    }
    // Reached after success, refusal and exception alike, since the catch swallows the error.
    setIsAdding(false)
  }
  const chooseFolder = async () => {
    try {
      const { path } = await pickOnce(() => hostBridge.dialog.showOpenDirectory({}))
      // Closing the picker without a choice gives no path, and what was typed before stays.
      if (path) setSource(path)
    } catch (failure) {
      setError(describeFailure(failure))
    }
  }
  return (
    <form onSubmit={add}>
      <Field
        label={t('settings.piPackages.source')}
        hint={t(isAdding ? 'settings.piPackages.adding' : 'settings.piPackages.sourceHint')}
        error={error}
      >
        {(attributes) => (
          <div className={styles.add}>
            <TextInput {...attributes} className={styles.source} value={source} onValueChange={setSource} />
            <IconButton
              label={t('settings.piPackages.chooseFolder')}
              icon={<FolderOpen size={16} />}
              onClick={() => void chooseFolder()}
            />
            <Button type="submit" busy={isAdding}>
              {t('settings.piPackages.add')}
            </Button>
          </div>
        )}
      </Field>
    </form>
  )
}
