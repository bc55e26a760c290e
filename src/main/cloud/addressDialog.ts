/*
 * Tries to get the cloud's endpoints until that succeeds or the user gives up. A failed try is
 * sorted into "network" or "config" and diagnosed by probes and a recorded request, and the
 * outcome fills a message box. Retry begins a whole new round with a new diagnosis, copying shows
 * the same failure again, and leaving rejects with USER_CANCELLED. Success resolves without a
 * value, since the endpoints stay with `network`.
 */
import type { Shell } from '../../shell/types'
import { AuthApiError } from '../accounts'
import { errorText } from '../foundation/errorCode'
import { manifestAddress, type Network, redactProxy } from '../foundation/network'
import type { HostText, Logger } from '../foundation/types'
import { captureEndpointNetLog } from './addressCapture'
import { createDefaultProbes, probeEndpointFetch, summarizeProbes } from './addressProbes'

type CopyStatus = 'idle' | 'success' | 'failed'
type Choice = 'retry' | 'copy-diagnostics' | 'exit'

export interface AddressFailure {
  readonly kind: 'network' | 'config'
  readonly reason: string
  readonly diagnosis: string
  readonly source: string
  /** What was written down about it. */
  readonly logPath: string
}

/** "network": trying again can help. "config": the address itself is wrong. */
export function classifyEndpointManifestFailure(reason: string): AddressFailure['kind'] {
  if (!reason.startsWith('fetch-failed')) return 'config'
  // "fetch-failed:http-503" leaves "http-503".
  const detail = reason.slice('fetch-failed'.length).replace(/^:/, '')
  if (detail === 'missing-manifest-base-url') return 'config'
  // A detail without a status, such as ENOTFOUND or a timeout, counts as 500 and so as "network".
  const status = Number(/^http-(\d+)$/.exec(detail)?.[1] ?? 500)
  // 404 is "config", 503 is "network". The four listed statuses lie below 500 too, but they can
  // pass or depend on the proxy, so trying again is worth it.
  return status < 500 && ![407, 408, 425, 429].includes(status) ? 'config' : 'network'
}

/**
 * Gets the cloud's addresses for somebody who wants to sign in. Only here is the user told that they can't be had: a
 * start goes on without them.
 */
export function createAddressDialog({
  shell,
  network,
  t,
  log,
}: {
  readonly shell: Pick<Shell, 'dialogs' | 'clipboard' | 'paths'>
  readonly network: Pick<Network, 'initClientEndpoints' | 'getClientEndpointRealmConfig' | 'resolveProxy' | 'fetch'>
  readonly t: HostText
  readonly log: Logger
}): () => Promise<void> {
  // What this returns ends up in the log and on the clipboard, hence the redaction of the proxy.
  const probes = createDefaultProbes(async (address) => {
    const proxy = await network.resolveProxy(address)
    return proxy ? redactProxy(proxy) : 'DIRECT'
  })

  async function diagnoseCdnManifestFetch(source: string): Promise<Pick<AddressFailure, 'diagnosis' | 'logPath'>> {
    const logDir = shell.paths.logs
    // An unreachable address makes neither of the two reject: probes turn failures into values and
    // the capture gives null. So one can't cost the other its result.
    const [found, capture] = await Promise.all([
      probeEndpointFetch(source, probes),
      captureEndpointNetLog(source, { logDir, fetch: network.fetch, log }),
    ])
    const diagnosis = summarizeProbes(found)
    log.warn(`endpoint manifest fetch diagnosis: ${diagnosis} (${source})`)
    return { diagnosis, logPath: capture ?? logDir }
  }

  async function promptRetryDialog(failure: AddressFailure): Promise<Choice> {
    // `copied` outlives each showing, so that the next box can tell whether copying worked. The
    // failure stays the same, and nothing is probed again.
    for (let copied: CopyStatus = 'idle'; ; ) {
      const { message, detail, buttons, choices, diagnostics } = buildEndpointManifestDialogContent(failure, copied, t)
      // The last button must stay the one that leaves, since its index is handed over as the
      // answer for a cancelled box.
      const cancelId = buttons.length - 1
      const pressed = await shell.dialogs.showMessageBox({
        ...{ type: 'warning', title: 'Marnu', message, detail, buttons, defaultId: 0, cancelId },
      })
      // An index without a choice counts as leaving, which keeps the loop from going on unasked.
      const choice = choices[pressed] ?? 'exit'
      if (choice !== 'copy-diagnostics') return choice
      try {
        await shell.clipboard.writeText(diagnostics)
        copied = 'success'
        log.info(`copied endpoint manifest diagnostics (reason=${failure.reason})`)
      } catch (error) {
        copied = 'failed'
        log.warn(`failed to copy endpoint manifest diagnostics (reason=${failure.reason}): ${errorText(error)}`)
      }
    }
  }

  return async () => {
    for (;;) {
      const ready = await network.initClientEndpoints()
      if (ready.ok) return
      const { buildRealm, realmManifestBaseUrls } = network.getClientEndpointRealmConfig()
      const source = manifestAddress(realmManifestBaseUrls[buildRealm] ?? '')
      const { reason } = ready
      const kind = classifyEndpointManifestFailure(reason)
      // The diagnosis is finished before the box appears, so a host that doesn't answer delays it
      // until the time limits run out.
      const failure = { kind, reason, source, ...(await diagnoseCdnManifestFetch(source)) }
      if ((await promptRetryDialog(failure)) !== 'retry') {
        throw new AuthApiError('USER_CANCELLED', 0, 'The addresses of the cloud are not known')
      }
    }
  }
}

export function buildEndpointManifestDialogContent(failure: AddressFailure, copied: CopyStatus, t: HostText) {
  const { kind, reason, source, diagnosis, logPath } = failure
  // "fetch-failed:http-503" is shown as "http-503"; a bare "fetch-failed" would leave nothing, so
  // the whole reason stands instead.
  const error = reason.replace(/^fetch-failed:?/, '') || reason
  const lines = [
    t(`accountSignIn.addresses.${kind}.body`),
    '',
    t('accountSignIn.addresses.error', { error }),
    t('accountSignIn.addresses.diagnosticsHint'),
    ...(copied === 'idle' ? [] : ['', t(`accountSignIn.addresses.copy.${copied}`)]),
  ]
  // Label and choice are kept in pairs because the box answers with an index: 1 has to mean
  // "copy-diagnostics" in both lists made from them.
  const buttons: readonly (readonly [Choice, string])[] = [
    ['retry', t('accountSignIn.addresses.retry')],
    ['copy-diagnostics', t('accountSignIn.addresses.copyDiagnostics')],
    ['exit', t('accountSignIn.addresses.cancel')],
  ]
  return {
    message: t(`accountSignIn.addresses.${kind}.title`),
    detail: lines.join('\n'),
    buttons: buttons.map(([, label]) => label),
    choices: buttons.map(([choice]) => choice),
    diagnostics: [
      `address: ${source}`,
      `reason: ${reason}`,
      diagnosis,
      `logs: ${logPath}`,
      new Date().toISOString(),
    ].join('\n'),
  }
}
