/*
 * Shows the size of the database and lets the user choose from which size on to be warned, or
 * never. The status gives the settings at first, and after a choice those that the host answers
 * with take their place. The size is measured separately, when shown and at each change that the
 * host reports, and its row is missing until the first measurement is there.
 */
import type { DatabaseSizeWarningSettings } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { showFailure, tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { GIGABYTE, sizeLabel } from '../../sizeLabels'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Select } from '../../ui/Select'
import { SettingRow } from '../../ui/SettingRow'

const steps = [1, 2, 5, 10, 20, 50, 100]
/**
 * An option beside the numbers; it is told apart before the choice is made into a number.
 */
const never = 'never'

/** What the database takes on the disk, and from when on the app warns of it. */
export function DatabaseSizeRows({ onMakeRoom }: { readonly onMakeRoom: () => void }) {
  const t = useText()
  const { getStatus, measure, setSettings, onChanged } = hostBridge.localDb.databaseSizeWarning
  const [bytes, setBytes] = useState<number | null>(null)
  const [settings, setWarning] = useState<DatabaseSizeWarningSettings>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once when shown.
  useEffect(() => {
    getStatus().then(setWarning, showFailure)
    const readSize = () => measure().then((status) => setBytes(status.databaseBytes), showFailure)
    void readSize()
    // The start may still be making it smaller.
    return onChanged(() => void readSize())
  }, [])
  // Has to stay below the hooks, as React needs the same ones at each render.
  if (!settings) return null

  const choose = async (choice: string) => {
    // Choosing 20 gives a threshold of 20 and turns the warning on. Choosing never sends no
    // threshold at all.
    const patch = choice === never ? { disabled: true } : { disabled: false, thresholdGiB: Number(choice) }
    await tellFailure(async () => {
      // The select shows what the host has answered, so after a failure it stays at the former
      // choice.
      setWarning(await setSettings(patch))
    })
  }
  const { thresholdGiB, disabled } = settings
  // A threshold that isn't among the steps gets an option of its own, or the select would have a
  // value without one: 15 comes between 10 and 20, while 5 isn't listed twice. Sorting without the
  // comparison would go by text and put 10 before 2.
  const sizes = [...new Set([...steps, thresholdGiB])].sort((a, b) => a - b)
  return (
    <>
      {bytes !== null && (
        <SettingRow label={t('settings.about.databaseSize')}>
          {(label) => (
            <>
              <span>{sizeLabel(bytes)}</span>
              <Button aria-describedby={label} onClick={onMakeRoom}>
                {t('storage.makeRoom')}
              </Button>
            </>
          )}
        </SettingRow>
      )}
      <SettingRow label={t('settings.about.databaseSizeWarning')}>
        {(label) => (
          <Select
            aria-labelledby={label}
            value={disabled ? never : String(thresholdGiB)}
            onValueChange={choose}
            options={[
              ...sizes.map((size) => ({ value: String(size), label: sizeLabel(size * GIGABYTE) })),
              { value: never, label: t('settings.about.databaseSizeNever') },
            ]}
          />
        )}
      </SettingRow>
    </>
  )
}
