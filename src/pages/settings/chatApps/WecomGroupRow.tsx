/*
 * Shows one row that connects or removes a WeCom group, and the dialog that asks for its address.
 * Whether a group is set is read from the host on mount and afterwards taken from its answer to
 * each change. Both removing and saving go through `change`; the button tells its failures by
 * `tellFailure`, the dialog by its form.
 */
import { useEffect, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { SettingRow } from '../../ui/SettingRow'
import { explainSetUp } from './explainSetUp'
import { Steps } from './Steps'

/** A group that only hears: of the scheduled runs that the user chooses. */
export function WecomGroupRow() {
  const t = useText()
  // False until the host has answered, and also if that fails, so the row offers to connect
  // meanwhile.
  const [isSet, setSet] = useState(false)
  const [isSettingUp, setSettingUp] = useState(false)
  useEffect(() => {
    hostBridge.im.getRunNewsPlaces().then(
      ({ wecomGroup }) => setSet(wecomGroup),
      () => {}, // the rows above tell what is wrong
    )
  }, [])
  // Null removes the group, an address sets it. The new state is what the host answers, not what
  // was asked for. A rejection is passed on, and `setSet` is then not reached.
  const change = async (address: string | null) => setSet((await hostBridge.im.setWecomGroup(address)).wecomGroup)
  return (
    <>
      <SettingRow label={t('im.settings.group.name')} hint={t(`im.settings.group.${isSet ? 'connected' : 'about'}`)}>
        {(label) =>
          isSet ? (
            <Button aria-describedby={label} onClick={() => void tellFailure(() => change(null))}>
              {t('im.settings.remove')}
            </Button>
          ) : (
            <Button aria-describedby={label} onClick={() => setSettingUp(true)}>
              {t('im.settings.connect')}
            </Button>
          )
        }
      </SettingRow>
      {isSettingUp && <AddressDialog save={change} onClosed={() => setSettingUp(false)} />}
    </>
  )
}

interface AddressDialogProps {
  /**
   * Has to reject when saving fails, so that the form can explain why.
   */
  readonly save: (address: string) => Promise<void>
  readonly onClosed: () => void
}

function AddressDialog({ save, onClosed }: AddressDialogProps) {
  const t = useText()
  // Lives as long as the dialog is mounted, so a reopened dialog starts with an empty address.
  const [address, setAddress] = useState('')
  // An address of nothing but spaces is reported as missing; any other goes to the host as typed.
  const [problems, setProblems] = useState<FormProblems<'address'>>({})
  return (
    <FormDialog
      title={t('im.settings.setUpTitle', { name: t('im.settings.group.name') })}
      width={480}
      cancelText={t('im.settings.cancel')}
      saveText={t('im.settings.connect')}
      problems={problems}
      onProblems={setProblems}
      check={() => (address.trim() ? {} : { address: t('im.settings.missing') })}
      explain={explainSetUp}
      save={() => save(address)}
      onClosed={onClosed}
    >
      <Steps text={t('im.settings.group.steps')} />
      <TextField
        label={t('im.settings.group.address')}
        error={problems.address}
        type="password"
        autoComplete="off"
        value={address}
        onValueChange={setAddress}
      />
    </FormDialog>
  )
}
