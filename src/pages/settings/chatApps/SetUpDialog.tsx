import type { ImBot, ImChannel } from '@marnu/maker-shared/im'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import styles from './chatApps.module.css'
import { LoginDialog } from './LoginDialog'

type FieldName = 'token' | 'appKey' | 'appSecret' | 'botId' | 'secret'

/** What each platform gives to whoever makes a bot there. Those without fields let the user sign in. */
const FIELDS: Readonly<Record<ImChannel, readonly FieldName[]>> = {
  telegram: ['token'],
  discord: ['token'],
  feishu: [],
  dingtalk: ['appKey', 'appSecret'],
  wecom: ['botId', 'secret'],
  wechat: [],
}

interface SetUpDialogProps {
  readonly bot: ImBot
  readonly onChange: (bot: ImBot) => void
  readonly onClose: () => void
}

export function SetUpDialog(props: SetUpDialogProps) {
  return FIELDS[props.bot.channel].length ? <CredentialsDialog {...props} /> : <LoginDialog {...props} />
}

function CredentialsDialog({ bot: { channel }, onChange, onClose }: SetUpDialogProps) {
  const t = useText()
  const fields = FIELDS[channel]
  const [values, setValues] = useState<Partial<Readonly<Record<FieldName, string>>>>({})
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
      save={async () => onChange(await hostBridge.im.setUp(channel, values as Readonly<Record<string, string>>))}
      onClosed={onClose}
    >
      <ol className={styles.steps}>
        {t(`im.settings.steps.${channel}`)
          .split('\n')
          .map((step) => (
            <li key={step}>{step}</li>
          ))}
      </ol>
      {fields.map((name) => (
        <TextField
          key={name}
          label={t(`im.settings.fields.${name}`)}
          error={problems[name]}
          type={name === 'appKey' || name === 'botId' ? 'text' : 'password'}
          autoComplete="off"
          value={values[name] ?? ''}
          onValueChange={(value) => setValues((others) => ({ ...others, [name]: value }))}
        />
      ))}
    </FormDialog>
  )
}
