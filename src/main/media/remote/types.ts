/** Where a medium lies that a session elsewhere has shown. */
export type RemoteMediaOrigin =
  | { readonly kind: 'device'; readonly deviceId: string }
  | { readonly kind: 'ssh'; readonly remoteHostId: string; readonly workdir: string }

/** A copy on this computer, for whoever asked for it. */
export interface RemoteCopy {
  readonly path: string
  readonly mimeType: string
  dispose(): unknown
}

/** What the other side has uploaded to the cloud's object store. */
export interface UploadedObject {
  readonly ossKey: string
  readonly mimeType: string
}

/** The way to linked devices and hosts. Whoever keeps it supplies this. */
export interface RemoteMediaAccess {
  /** What is larger than `maxPeerBytes` is uploaded by the other side. */
  readRemoteDeviceFile(
    origin: RemoteMediaOrigin,
    url: string,
    options: { readonly maxPeerBytes: number; readonly stream: true; readonly skipCache?: true },
  ): Promise<RemoteCopy | UploadedObject>
  openMediaStream(ossKey: string, range: string | undefined, signal: AbortSignal | undefined): Promise<Response>
  removeRemote(ossKey: string): Promise<unknown>
}
