/*
 * Lets the user connect a chat platform's bot, either by typing credentials or by signing in.
 * `SetUpDialog` picks the way from the channel's field list, and `CredentialsDialog` builds its
 * form from that same list. Saving sends the typed values to the host and gives the bot it returns
 * to `onChange`. A failure passes through `explainSetUp`, which can turn it into a message for the
 * form.
 */
import type { ImBot, ImChannel } from '@marnu/maker-shared/im'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { SegmentedControl } from '../../ui/SegmentedControl'
import { explainSetUp } from './explainSetUp'
import { LoginDialog } from './LoginDialog'
import { Steps } from './Steps'

/**
 * These names key the typed values, the problems and the field texts alike, so a new one needs a
 * text under `im.settings.fields`.
 */
type FieldName = 'token' | 'appId' | 'appKey' | 'appSecret' | 'botId' | 'secret' | 'region'

/** What each platform gives to whoever makes a bot there. Those without fields let the user sign in. */
const FIELDS: Readonly<Record<ImChannel, readonly FieldName[]>> = {
  telegram: ['token'],
  discord: ['token'],
  feishu: [],
  dingtalk: ['appKey', 'appSecret'],
  wecom: ['botId', 'secret'],
  wechat: [],
}

/** Who may not have an app made for them brings one along. */
const OWN_APP_FIELDS: Partial<typeof FIELDS> = { feishu: ['region', 'appId', 'appSecret'] }
/**
 * The first one is chosen beforehand.
 */
const REGIONS = ['feishu', 'lark'] as const

interface SetUpDialogProps {
  readonly bot: ImBot
  readonly onChange: (bot: ImBot) => void
  readonly onClose: () => void
}

export function SetUpDialog(props: SetUpDialogProps) {
  const { channel } = props.bot
  // Turns true when the user asks for it in the login dialog. Nothing here sets it back, so the
  // way to the login is to open the dialog anew.
  const [hasOwnApp, setOwnApp] = useState(false)
  // Undefined for channels without such a list. For `feishu`, `FIELDS` is empty, so the login
  // comes first; after `onOwnApp` the form asks for region, app id and app secret. For `wechat`
  // the login gets no `onOwnApp`.
  const ownAppFields = OWN_APP_FIELDS[channel]
  if (FIELDS[channel].length) return <CredentialsDialog {...props} fields={FIELDS[channel]} steps={channel} />
  if (hasOwnApp && ownAppFields) return <CredentialsDialog {...props} fields={ownAppFields} steps="ownApp" />
  return <LoginDialog {...props} onOwnApp={ownAppFields && (() => setOwnApp(true))} />
}

interface CredentialsDialogProps extends SetUpDialogProps {
  readonly fields: readonly FieldName[]
  readonly steps: ImChannel | 'ownApp'
}

function CredentialsDialog({ bot: { channel }, fields, steps, onChange, onClose }: CredentialsDialogProps) {
  const t = useText()
  // The region is filled in from the start, so `check` doesn't report it as missing when the user
  // leaves the control alone.
  const [values, setValues] = useState<Partial<Readonly<Record<FieldName, string>>>>({ region: REGIONS[0] })
  // Filled by `check` with one entry per blank field. An `appId` of two spaces counts as blank,
  // since the test trims; the values themselves are sent as typed.
  const [problems, setProblems] = useState<FormProblems<FieldName>>({})
  return (
    <FormDialog
      title={t('im.settings.setUpTitle', { name: t(`im.names.${channel}`) })}
      width={480}
      cancelText={t('im.settings.cancel')}
      saveText={t('im.settings.connect')}
      problems={problems}
      onProblems={setProblems}
      check={() =>
        Object.fromEntries(
          fields.filter((name) => !values[name]?.trim()).map((name) => [name, t('im.settings.missing')]),
        )
      }
      explain={explainSetUp}
      save={async () => onChange(await hostBridge.im.setUp(channel, values as Readonly<Record<string, string>>))}
      onClosed={onClose}
    >
      <Steps text={t(`im.settings.steps.${steps}`)} />
      {fields.map((name) => {
        // Builds on the latest values, so that changing one field keeps the others.
        const change = (value: string) => setValues((others) => ({ ...others, [name]: value }))
        return name === 'region' ? (
          <SegmentedControl
            key={name}
            aria-label={t('im.settings.fields.region')}
            value={values.region ?? REGIONS[0]}
            onValueChange={change}
            options={REGIONS.map((value) => ({ value, label: t(`im.settings.regions.${value}`) }))}
          />
        ) : (
          <TextField
            key={name}
            label={t(`im.settings.fields.${name}`)}
            error={problems[name]}
            type={/^(?:appId|appKey|botId)$/.test(name) ? 'text' : 'password'}
            autoComplete="off"
            value={values[name] ?? ''}
            onValueChange={change}
          />
        )
      })}
    </FormDialog>
  )
}
