/*
 * Draws the stack of notices on a plug-in's page. Most of what it shows comes from the props:
 * retirement, a switched-off plug-in with views, a crashed or fused state, and the two OAuth
 * conditions. The setup gate is the exception, as it is read by key through useGhostSetup and
 * worded by describeSetupGate. Each condition is tested by itself, so several notices can stand
 * together. The fault notice carries a button that asks the host to reload the plug-in.
 */
import type { GhostState, InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { CircleAlert, Moon, TriangleAlert } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useGhostSetup } from '../../common/ghostSetup/useGhostSetup'
import { describePluginFailure } from '../../common/plugins/describePluginFailure'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { describeSetupGate } from './describeSetupGate'
import styles from './plugins.module.css'

interface PluginNoticesProps {
  readonly plugin: InstalledGhostView
  readonly state: GhostState
}

/** What keeps a plug-in from its work, with a way on. */
export function PluginNotices({ plugin, state }: PluginNoticesProps) {
  const t = useText()
  const { key, isEnabled, manifest, retirement, oauthScopeStale, oauthAuthorizationExpired } = plugin
  const { answer: setup } = useGhostSetup(key)
  const [isBusy, setBusy] = useState(false)
  // Compared with true, so a plug-in without a retirement counts as read and nothing is
  // acknowledged.
  const isUnread = retirement?.isUnread === true
  useEffect(() => {
    // Until this has come through, it is shown once more.
    if (isUnread) hostBridge.ghosts.acknowledgeRetirement(key).catch(() => undefined)
  }, [key, isUnread])
  // Nothing is set here on success: the fault notice goes when the parent hands down another
  // state. Failures end in the catch, so the busy mark is cleared either way.
  const reload = async () => {
    setBusy(true)
    try {
      await hostBridge.ghosts.reload(key)
    } catch (failure) {
      // An error that extractIpcError can't take apart gives no code and an empty message, which
      // leads to the general description below.
      const { code, message = '' } = extractIpcError(failure) ?? {}
      // Its maker reads there what is wrong with it.
      const reason = visibleText(message).slice(0, 400)
      // The maker's own words are shown only for the code INTERNAL and only if something is left
      // of them after visibleText, cut to 400 characters.
      notices.error(
        code === 'INTERNAL' && reason
          ? t('settings.ghosts.panelError.notStarted', { reason })
          : describePluginFailure(failure),
      )
    }
    setBusy(false)
  }
  // A switched-off plug-in without any of these three gets no sleeping notice, since no view of it
  // is missing.
  const hasViews = Boolean(manifest.panel || manifest.mainView || manifest.settingsHtml)
  // Stays undefined until the setup answer has arrived, so no gate flashes up while it is being
  // read.
  const gate = setup && !setup.status.ready ? describeSetupGate(setup.status, t) : undefined
  return (
    <div role="status" className={styles.notices}>
      {retirement && <Notice sign={<TriangleAlert size={16} />}>{visibleText(retirement.message)}</Notice>}
      {!isEnabled && hasViews && (
        <Notice tone="quiet" sign={<Moon size={16} />}>
          {t('settings.ghosts.detail.customSlotAsleep')}
        </Notice>
      )}
      {isEnabled && (state === 'crashed' || state === 'fused') && (
        <Notice tone="fault" sign={<CircleAlert size={16} />}>
          {t('settings.ghosts.panelError.crashed')}
          <Button size="small" busy={isBusy} onClick={() => void reload()}>
            {t('settings.ghosts.panelError.reload')}
          </Button>
        </Notice>
      )}
      {gate && <Notice sign={<TriangleAlert size={16} />}>{gate}</Notice>}
      {oauthAuthorizationExpired && (
        <Notice sign={<TriangleAlert size={16} />}>{t('settings.ghosts.states.loginEnded')}</Notice>
      )}
      {oauthScopeStale && (
        <Notice sign={<TriangleAlert size={16} />}>{t('settings.ghosts.detail.oauthScopeStale')}</Notice>
      )}
    </div>
  )
}

interface NoticeProps {
  readonly sign: ReactNode
  /** By default it waits for the user. */
  readonly tone?: 'quiet' | 'fault'
  readonly children: ReactNode
}

const Notice = ({ sign, tone, children }: NoticeProps) => (
  <div className={styles.notice} data-tone={tone}>
    {sign}
    {children}
  </div>
)
