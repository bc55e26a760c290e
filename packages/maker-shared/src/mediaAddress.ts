import { fileAddress, pathOfFileAddress } from './fileAddress'

// The media store keeps each file once, under the hash of its bytes. Messages hold its addresses as they are; a page
// maps them to its own origin at the moment of display.

/** The folders of the store below the user data. */
export const MEDIA_STORE_FOLDERS = ['marnu-media', 'blobs'] as const
/** Below this path of a page's origin the host serves media. */
export const SERVED_MEDIA_PREFIX = '/media/'

/**
 * A medium of a session on another device or host. After this come, in unpadded Base64url, where it lies and its address
 * over there.
 */
export const REMOTE_MEDIA_ROOT = 'marnu-remote-media://media/'

export const remoteMediaAddress = (deviceId: string, address: string): string =>
  REMOTE_MEDIA_ROOT + [JSON.stringify({ k: 'dev', id: deviceId }), address].map(toBase64Url).join('/')

function toBase64Url(text: string): string {
  const bytes = Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte))
  return btoa(bytes.join('')).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')
}

export const isRemoteMediaAddress = (address: string): boolean => address.startsWith(REMOTE_MEDIA_ROOT)

/** What the store takes, by extension. */
export const MEDIA_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.mp3': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
  '.webm': 'video/webm',
  '.glb': 'model/gltf-binary',
}

export interface Blob {
  /** SHA-256 in lower-case hex. */
  readonly hash: string
  /** With its dot. */
  readonly ext: string
}

export const blobUrl = ({ hash, ext }: Blob): string => `marnu-media://blobs/${hash}${ext}`

/** Null for everything but the one exact address of a blob. */
export function parseBlobUrl(url: string): Blob | null {
  const [, hash, ext] = /^marnu-media:\/\/blobs\/([\da-f]{64})(\.[a-z\d]+)$/.exec(url) ?? []
  return hash && ext && Object.hasOwn(MEDIA_TYPES, ext) ? { hash, ext } : null
}

/** The address under which a message keeps a file: by its content when it lies in the store, else by its path. */
export function storedAddressOf(path: string): string {
  const inStore = new RegExp(
    `[\\\\/]${MEDIA_STORE_FOLDERS.join('[\\\\/]')}[\\\\/][\\da-f]{2}[\\\\/]([\\da-f]{64}\\.\\w+)$`,
  )
  const url = `marnu-media://blobs/${inStore.exec(path)?.[1] ?? ''}`
  return parseBlobUrl(url) ? url : fileAddress(path)
}

/** Where a page finds the picture that a stored address names, or undefined when it can't show it. */
export function shownAddressOf(address: string): string | undefined {
  if (/^(?:data:image\/|blob:)/.test(address)) return address
  const blob = parseBlobUrl(address)
  if (blob) return `${SERVED_MEDIA_PREFIX}blobs/${blob.hash}${blob.ext}`
  if (isRemoteMediaAddress(address)) return `${SERVED_MEDIA_PREFIX}remote?url=${encodeURIComponent(address)}`
  const path = pathOfFileAddress(address)
  return path === undefined ? undefined : `${SERVED_MEDIA_PREFIX}file?path=${encodeURIComponent(path)}`
}
