import type {
  DeliveredAttachment,
  OutgoingAttachment,
  Parcel,
  PartPlace,
  PartRoad,
  RemoteFile,
  TransferProgress,
} from '../deviceLink/transfers'
import { forDevices, push, request } from './define'

/** Files on their way between this computer and the account's others. */
export const deviceFileChannels = {
  /** Each begins with an id by which the page hears of it and can end it. */
  deviceFiles: {
    /** Brings copies there, where a message can name them: all or none. */
    attach:
      request<
        (transferId: string, deviceId: string, files: readonly OutgoingAttachment[]) => readonly DeliveredAttachment[]
      >('device-files:attach'),
    /** A copy on this computer, for its own programs. */
    fetch: request<(transferId: string, file: RemoteFile) => { readonly path: string }>('device-files:fetch'),
    /** Asks where to. Null when the user has changed their mind. */
    save: request<(transferId: string, file: RemoteFile) => { readonly path: string | null }>('device-files:save'),
    cancel: request<(transferId: string) => void>('device-files:cancel'),
    onProgress: push<TransferProgress>('device-files:progress'),
  },
  /** What the other computer asks for that. It names each file by a ticket, and has it as long as it goes on asking. */
  deviceParts: {
    connect: request<(line: string, sdp: string) => string>('device-parts:connect', forDevices),
    open: request<(ticket: string, address: string) => { readonly size: number }>('device-parts:open', forDevices),
    read: request<(place: PartPlace, road: PartRoad) => Parcel>('device-parts:read', forDevices),
    create: request<(ticket: string, file: { name: string; mimeType: string; size: number }) => void>(
      'device-parts:create',
      forDevices,
    ),
    write: request<(place: PartPlace, parcel: Parcel) => void>('device-parts:write', forDevices),
    /** All parts are there: it becomes a file for a message. */
    deliver: request<(ticket: string) => DeliveredAttachment>('device-parts:deliver', forDevices),
    /** They stay for their message. */
    keep: request<(tickets: readonly string[]) => void>('device-parts:keep', forDevices),
    /** Nothing stays of a file that is not kept. */
    close: request<(ticket: string) => void>('device-parts:close', forDevices),
  },
}
