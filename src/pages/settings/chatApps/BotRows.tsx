/*
 * Shows one bot as a group of settings rows and carries out what the user asks of it. Switches and
 * buttons go through `ask`, which runs a host call and passes the bot it returns to `onChange`;
 * the rows then redraw from the new prop. An idle bot has just its first row with a connect
 * button, while owner, notices and behaviour appear for the others as far as the bot has them.
 * Setting up happens in a dialog that reports through the same `onChange`.
 */
import { type ImBot, NOTICES_OF } from '@marnu/maker-shared/im'
import { useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { copyText } from '../../ui/copyText'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { BehaviorRows } from './BehaviorRows'
import styles from './chatApps.module.css'
import { SetUpDialog } from './SetUpDialog'

interface BotRowsProps {
  readonly bot: ImBot
  /**
   * Takes the complete bot as the host returned it, not a patch.
   */
  readonly onChange: (bot: ImBot) => void
}

/** One bot: how it is, whose it is, and what can be done about it. */
export function BotRows({ bot, onChange }: BotRowsProps) {
  const t = useText()
  // Several of these may be missing, and their rows then stay away. Without an `ownerId` the
  // notice switches are still drawn, but off and disabled, with a hint that an owner is needed
  // first.
  const { channel, status, name, ownerCode, ownerId, ownerName, notices, behavior } = bot
  // Kept apart from the status on purpose: setting up moves the bot out of idle, and a dialog tied
  // to the connect button would vanish in the middle of it.
  const [isSettingUp, setSettingUp] = useState(false)
  const [isBusy, setBusy] = useState(false)
  const title = t(`im.names.${channel}`)
  // Idle stands for a bot that is not set up. Offline and error still count as there, so such a
  // bot can be switched on again or removed.
  const isThere = status.kind !== 'idle'
  // Takes a function and not a promise, so the call starts inside `tellFailure` and after the busy
  // state is set. When the call fails, `onChange` is not reached and the rows keep showing the
  // last known bot. Notices are sent as a full object with one kind replaced, behaviour as a
  // patch.
  const ask = async (question: () => Promise<ImBot>) => {
    setBusy(true)
    await tellFailure(async () => onChange(await question()))
    setBusy(false)
  }
  const remove = async () => {
    // The question comes before `ask`, so the controls are not busy while the user is still
    // deciding. A bot without a name is called by the title of its app.
    const isSure = await confirm({
      title: t('im.settings.removeTitle', { name: name ?? title }),
      description: t('im.settings.removeHint'),
      confirmText: t('im.settings.remove'),
      destructive: true,
    })
    // Declining leaves everything as it was, with no call to the host.
    if (isSure) await ask(() => hostBridge.im.remove(channel))
  }
  return (
    <>
      <SettingRow
        label={isThere && name ? `${title} · ${name}` : title}
        hint={
          <span role="status">
            {statusText(t, bot)}
            {isThere && bot.hint && ` · ${t(`im.settings.hints.${bot.hint}`)}`}
          </span>
        }
        error={status.kind === 'error' ? status.reason : undefined}
        actions={isThere && <Button onClick={() => void remove()}>{t('im.settings.remove')}</Button>}
      >
        {(label) =>
          isThere ? (
            <>
              {status.kind === 'error' && status.helpAddress && (
                <Button onClick={() => void hostBridge.openExternal(status.helpAddress ?? '')}>
                  {t('im.settings.readWhy')}
                </Button>
              )}
              {status.kind === 'error' && !status.helpAddress && (
                <Button onClick={() => setSettingUp(true)}>{t('im.settings.setUpAgain')}</Button>
              )}
              <Switch
                aria-labelledby={label}
                checked={status.kind !== 'offline'}
                disabled={isBusy}
                onCheckedChange={(isOn) => void ask(() => hostBridge.im.setOnline(channel, isOn))}
              />
            </>
          ) : (
            <Button aria-describedby={label} onClick={() => setSettingUp(true)}>
              {t('im.settings.connect')}
            </Button>
          )
        }
      </SettingRow>
      {isThere && ownerCode && (
        <SettingRow label={t('im.settings.ownerCode')} hint={t('im.settings.ownerCodeHint', { name: name ?? title })}>
          {() => (
            <>
              <code className={styles.code}>{ownerCode}</code>
              <Button onClick={() => void copyText(ownerCode)}>{t('im.settings.copy')}</Button>
            </>
          )}
        </SettingRow>
      )}
      {isThere && ownerId && (
        <SettingRow
          label={t('im.settings.owner')}
          hint={channel === 'wechat' ? t('im.settings.ownerByScan') : (ownerName ?? ownerId)}
        >
          {() =>
            // There it is whoever has scanned the code.
            channel !== 'wechat' && (
              <Button busy={isBusy} onClick={() => void ask(() => hostBridge.im.forgetOwner(channel))}>
                {t('im.settings.otherOwner')}
              </Button>
            )
          }
        </SettingRow>
      )}
      {isThere &&
        notices &&
        NOTICES_OF[channel]?.map((kind) => (
          <SettingRow
            key={kind}
            label={t(`im.settings.notices.${kind}`)}
            hint={t(ownerId ? `im.settings.notices.${kind}Hint` : 'im.settings.notices.ownerFirst')}
          >
            {(label) => (
              <Switch
                aria-labelledby={label}
                checked={notices[kind] && ownerId !== undefined}
                disabled={isBusy || !ownerId}
                onCheckedChange={(isOn) =>
                  void ask(() => hostBridge.im.setNotices(channel, { ...notices, [kind]: isOn }))
                }
              />
            )}
          </SettingRow>
        ))}
      {isThere && behavior && (
        <BehaviorRows
          {...{ channel, behavior, isBusy }}
          onChange={(patch) => void ask(() => hostBridge.im.setBehavior(channel, patch))}
        />
      )}
      {isSettingUp && <SetUpDialog bot={bot} onChange={onChange} onClose={() => setSettingUp(false)} />}
    </>
  )
}

/**
 * Picks the status words by precedence: an idle bot gets a description of its app, a connected one
 * that is used elsewhere gets a text of its own, and the rest are named by their status kind.
 */
function statusText(t: Translate, { status, channel, hint }: ImBot): string {
  if (status.kind === 'idle') return t(`im.settings.about.${channel}`)
  // Has to stand before the general case, which would otherwise report this bot as plainly
  // connected.
  if (status.kind === 'connected' && hint === 'used-elsewhere') return t('im.settings.usedElsewhere')
  return t(`im.settings.status.${status.kind}`)
}
