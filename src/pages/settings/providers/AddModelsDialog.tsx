/*
 * Saves models that the user names by id, all under one mode, into a custom provider's config. The
 * ids and the mode live in a draft tied to that provider, and adding turns them into a new config
 * through addModelIds, which goes to saveProvider. Only a save that succeeds forgets the draft and
 * closes the dialog; after a refused one the dialog stays open with what was typed. Both ways out
 * through the buttons run exit.close, which gets onClosed to call.
 */
import type { CustomProviderConfig } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { Field, TextArea } from '../../ui/Field'
import { Select } from '../../ui/Select'
import { useDialogExit } from '../../ui/useDialogExit'
import { addModelIds, MODEL_MODES, type ModelMode } from './customModels'
import styles from './providers.module.css'
import { saveProvider } from './saveProvider'
import { useDraft } from './useDraft'

interface AddModelsDialogProps {
  readonly config: CustomProviderConfig
  readonly onClosed: () => void
}

/** For models that the provider serves but doesn't list. */
export function AddModelsDialog({ config, onClosed }: AddModelsDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  // The provider's id is part of the draft's key, so ids typed for one provider don't turn up in
  // the dialog of another.
  const { draft, change, forget } = useDraft(`models ${config.id}`, { ids: '', mode: 'inherit' as ModelMode })
  const [busy, setBusy] = useState(false)
  const add = async () => {
    setBusy(true)
    const saved = await saveProvider({ provider: addModelIds(config, draft.ids, draft.mode) })
    setBusy(false)
    // Busy is already off here, so after a refused save the button can be pressed again with the
    // same ids.
    if (!saved) return
    forget()
    exit.close(onClosed)
  }
  return (
    <Dialog
      exit={exit}
      title={t('settings.providers.models.addTitle')}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('ui.cancel')}</Button>
          <Button variant="primary" busy={busy} disabled={!draft.ids.trim()} onClick={add}>
            {t('settings.providers.models.addConfirm')}
          </Button>
        </>
      }
    >
      <div className={styles.fields}>
        <TextArea
          label={t('settings.providers.models.ids')}
          hint={t('settings.providers.models.idsHint')}
          value={draft.ids}
          onValueChange={(ids) => change({ ids })}
        />
        <Field label={t('settings.providers.models.mode')}>
          {(attributes) => (
            <Select
              {...attributes}
              value={draft.mode}
              onValueChange={(mode) => change({ mode })}
              options={MODEL_MODES.map((value) => ({ value, label: t(`settings.providers.models.modes.${value}`) }))}
            />
          )}
        </Field>
      </div>
    </Dialog>
  )
}
