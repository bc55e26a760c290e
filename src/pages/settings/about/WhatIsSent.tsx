/*
 * Shows the switches for heartbeat, analytics and crash reports, the sending of logs, and the
 * legal documents, each only where the host offers it. Turning a switch on without consent leads
 * through `agreeTo`, which asks and stores the consent before the switch itself is set. The state
 * of the switches comes from the hooks in `reportSettings`, while the offers are read once on
 * mount.
 */
import type { LegalDocument, ReportOffers } from '@marnu/maker-shared/channels'
import { type ReactNode, useEffect, useState } from 'react'
import { showFailure, tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import styles from './about.module.css'
import { LegalDocumentRow, openDocument } from './LegalDocumentRow'
import { useAnalyticsSettings, useHeartbeatSettings, useLogUploadSettings } from './reportSettings'
import { SendLogsRow } from './SendLogsRow'

/** What the makers of the app could be told. Where they can't be told anything, nothing of it shows. */
export function WhatIsSent() {
  const t = useText()
  const [offers, setOffers] = useState<ReportOffers>()
  useEffect(() => {
    hostBridge.privacy.getOffers().then(setOffers, showFailure)
  }, [])
  // Covers both waiting and a failed request: without offers it isn't known what may be shown.
  if (!offers) return null
  const { heartbeat, analytics, logs, documents } = offers
  return (
    <>
      {(heartbeat || analytics || logs) && <Reports {...offers} />}
      {documents.length > 0 && (
        <SettingGroup title={t('settings.about.legal.title')}>
          {documents.map(({ kind, address }) => (
            <LegalDocumentRow key={kind} label={t(`settings.about.legal.${kind}`)} address={address} />
          ))}
        </SettingGroup>
      )}
    </>
  )
}

/**
 * All three hooks run whatever is offered, since hooks can't be called conditionally; the offers
 * only decide which rows are drawn.
 */
function Reports({ heartbeat, analytics, logs, documents }: ReportOffers) {
  const t = useText()
  const { state: ofHeartbeat, setHeartbeatEnabled } = useHeartbeatSettings()
  const { state: ofAnalytics, setAnalyticsEnabled } = useAnalyticsSettings()
  const { state: ofLogs, setCrashAutoUpload } = useLogUploadSettings()
  // Each of the three states carries the consent flag. It is read from the heartbeat settings,
  // even where the heartbeat row itself is not shown.
  const hasAgreed = ofHeartbeat.privacyConsentAccepted
  const policy = documents.find(({ kind }) => kind === 'privacyPolicy')

  // Always opens the dialog and resolves to the user's answer. `switchOf` skips the call once
  // consent is given, whereas `SendLogsRow` comes here each time, so sending logs is confirmed
  // anew with its own question and button text.
  const agreeTo = async (what: string, question = t('privacy.consent.title'), yes = t('privacy.consent.confirm')) => {
    const isSure = await confirm({
      title: question,
      description: <ConsentText what={what} policy={policy} />,
      confirmText: yes,
      mustBeRead: true,
    })
    // Consent is stored only if it was missing, and awaited before the answer is returned, so that
    // what follows starts with the consent in place. If storing fails, the error passes to the
    // caller's `tellFailure` and nothing is switched or sent.
    if (isSure && !hasAgreed) await hostBridge.privacy.setConsent(true)
    return isSure
  }
  /** The first switch asks for the consent on which all of them rest. */
  const switchOf = (what: string, set: (isOn: boolean) => Promise<void>) => (isOn: boolean) =>
    void tellFailure(async () => {
      // Turning off never asks. Turning on sets at once when consent exists; otherwise it depends
      // on the dialog, and after a no `set` isn't called, so the switch stays off.
      if (!isOn || hasAgreed || (await agreeTo(what))) await set(isOn)
    })

  // The row for taking consent back exists only while consent is given. It tells the host alone
  // and changes no local state, so the page follows when the settings come back through the hooks.
  return (
    <SettingGroup title={t('privacy.title')} hint={t('privacy.intro')}>
      {heartbeat && (
        <ReportRow
          name="heartbeat"
          isOn={ofHeartbeat.heartbeatEnabled}
          isLoading={ofHeartbeat.loading}
          onSwitch={switchOf(t('privacy.heartbeat.hint'), setHeartbeatEnabled)}
        />
      )}
      {analytics && (
        <ReportRow
          name="analytics"
          isOn={ofAnalytics.analyticsEnabled}
          isLoading={ofAnalytics.loading}
          onSwitch={switchOf(t('privacy.analytics.hint'), setAnalyticsEnabled)}
        />
      )}
      {logs && (
        <>
          <ReportRow
            name="crashes"
            isOn={ofLogs.crashAutoUploadEnabled}
            isLoading={ofLogs.loading}
            onSwitch={switchOf(t('privacy.crashes.hint'), setCrashAutoUpload)}
          />
          <SendLogsRow
            agree={() => agreeTo(t('privacy.logs.hint'), t('privacy.logs.question'), t('privacy.logs.confirm'))}
          />
        </>
      )}
      {hasAgreed && (
        <SettingRow label={t('privacy.agreed.label')} hint={t('privacy.agreed.hint')}>
          {() => (
            <Button onClick={() => void tellFailure(() => hostBridge.privacy.setConsent(false))}>
              {t('privacy.agreed.takeBack')}
            </Button>
          )}
        </SettingRow>
      )}
    </SettingGroup>
  )
}

/**
 * `name` is built into the text keys for label and hint, so a new one needs both texts under
 * `privacy`.
 */
interface ReportRowProps {
  readonly name: 'heartbeat' | 'analytics' | 'crashes'
  readonly isOn: boolean
  readonly isLoading: boolean
  readonly onSwitch: (isOn: boolean) => void
}

/**
 * The switch is disabled while loading because `isOn` then still holds the initial false, which
 * may not be what the host has stored.
 */
function ReportRow({ name, isOn, isLoading, onSwitch }: ReportRowProps) {
  const t = useText()
  return (
    <SettingRow label={t(`privacy.${name}.label`)} hint={t(`privacy.${name}.hint`)}>
      {(label) => <Switch aria-labelledby={label} checked={isOn} disabled={isLoading} onCheckedChange={onSwitch} />}
    </SettingRow>
  )
}

/**
 * The body of the consent dialog: first what this particular report sends, then the general text.
 * The button for the policy is left out when no document of that kind is offered.
 */
function ConsentText({
  what,
  policy,
}: {
  readonly what: string
  readonly policy: LegalDocument | undefined
}): ReactNode {
  const t = useText()
  return (
    <div className={styles.details}>
      <p>{what}</p>
      <p>{t('privacy.consent.text')}</p>
      {policy && (
        <Button size="small" onClick={() => void openDocument(policy.address)}>
          {t('privacy.consent.policy')}
        </Button>
      )}
    </div>
  )
}
