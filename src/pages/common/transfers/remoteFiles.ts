import { fileAddress } from '@marnu/maker-shared/fileAddress'
import type { IpcErrorCode } from '@marnu/maker-shared/ipcErrors'
import { baseName } from '@marnu/maker-shared/paths'
import type { TextKey } from '@marnu/maker-shared/texts'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import type { ComposerAttachment } from '../../stores/composerDraft'
import { hasLineFailed } from '../../stores/devices/lineFailures'
import { describeFailure, translate } from '../../texts'
import { notices } from '../../ui/notices'
import { computerOf } from './computerOf'
import { startRemoteTransferToast, type TransferSource } from './startRemoteTransferToast'

const REASONS: Readonly<Partial<Record<IpcErrorCode, TextKey>>> = {
  NOT_FOUND: 'chat.file.notFound',
  PERMISSION_DENIED: 'chat.file.forbidden',
  PRECONDITION_FAILED: 'chat.remoteFile.noRoom',
  SOURCE_CHANGED: 'chat.remoteFile.changed',
}

function describe(failure: unknown): string {
  if (hasLineFailed(failure)) return translate('chat.remoteFile.away')
  const { code } = extractIpcError(failure) ?? {}
  const reason = code && REASONS[code]
  // One that lets nobody in can be reached, and says why.
  if (!reason && /^(?:DEVICE_LINK|SSH)_/.test(code ?? '')) return describeFailure(failure)
  return translate(reason ?? 'chat.remoteFile.failed')
}

type Outcome<T> = { readonly value: T } | { readonly problem: string | null }

/** Tells how it goes. Without a value there is what went wrong, or null when the user has ended it. */
async function follow<T>(transfer: (transferId: string) => Promise<T>, source?: TransferSource): Promise<Outcome<T>> {
  const toast = startRemoteTransferToast(source)
  try {
    return { value: await transfer(toast.requestId) }
  } catch (failure) {
    return { problem: toast.cancelled ? null : describe(failure) }
  } finally {
    toast.dispose()
  }
}

async function tell<T>(transfer: (transferId: string) => Promise<T>, source?: TransferSource): Promise<T | undefined> {
  const outcome = await follow(transfer, source)
  if ('value' in outcome) return outcome.value
  if (outcome.problem) notices.error(outcome.problem)
  return undefined
}

/** Where a program of this computer finds a file of the session: the file itself, or a copy of one from afar. */
export async function localPathOf(path: string, sessionId: string | undefined): Promise<string | undefined> {
  const deviceId = computerOf(sessionId)
  if (deviceId === undefined) return path
  const file = { deviceId, address: fileAddress(path), name: baseName(path) }
  return (await tell((id) => hostBridge.deviceFiles.fetch(id, file)))?.path
}

/** Asks where to save a file of another computer. */
export async function saveRemoteFile(path: string, deviceId: string): Promise<void> {
  const file = { deviceId, address: fileAddress(path), name: baseName(path) }
  await tell((id) => hostBridge.deviceFiles.save(id, file))
}

/** Asks where to save a file of an SSH host. */
export async function saveHostFile(path: string, hostId: string): Promise<void> {
  const { downloads } = hostBridge.remoteSsh
  await tell((id) => downloads.save(id, hostId, path), downloads)
}

/**
 * Brings what the user has attached here to the computer of the session, where its agent can read it. Answers why not, where
 * that is so.
 */
export async function bringAttachments(
  sessionId: string,
  attachments: readonly ComposerAttachment[],
): Promise<readonly ComposerAttachment[] | string> {
  const deviceId = computerOf(sessionId)
  const own = attachments.filter(({ isOfThisComputer }) => isOfThisComputer)
  if (deviceId === undefined || !own.length) return attachments
  const files = own.map(({ path, name, mimeType }) => ({ path, name, ...(mimeType ? { mimeType } : {}) }))
  const outcome = await follow((id) => hostBridge.deviceFiles.attach(id, deviceId, files))
  if (!('value' in outcome)) return outcome.problem ?? translate('chat.remoteFile.cancelled')
  return attachments.map((attachment) => {
    const there = outcome.value[own.indexOf(attachment)]
    if (!there) return attachment
    const { id, name, category, mimeType } = attachment
    return { id, name, category, ...(mimeType ? { mimeType } : {}), ...there }
  })
}
