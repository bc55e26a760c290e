import { fileAddress, pathOfFileAddress } from '@marnu/maker-shared/fileAddress'
import { storedAddressOf } from '@marnu/maker-shared/mediaAddress'
import { baseName } from '@marnu/maker-shared/paths'
import type { Root, RootContent } from 'hast'
import { mediaKindOf } from '../common/pictures/mediaKinds'
import { computerOf, shownIn } from '../common/transfers'
import { classifyLinkTarget, resolveLocalPath } from './markdownLinks'
import { parseMarkdown } from './parseMarkdown'

/** This computer, the network around it, and names that only such a network knows. */
const INSIDE_IPV4 =
  /^(0|10|127|169\.254|192\.168|192\.0\.0|172\.(1[6-9]|2\d|3[01])|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])|198\.1[89]|2[2-5]\d)\./
const INSIDE_NAME = /^[^.]*$|\.(localhost|local|internal|intranet|lan|home|corp|private|home\.arpa|localdomain)$/

/** Whether a web address leads to this computer or its network. Nothing there is asked for because a text says so. */
export function leadsInside(address: string): boolean {
  if (!/^https?:/i.test(address)) return false
  if (!URL.canParse(address)) return true
  const host = new URL(address).hostname.replace(/\.$/, '')
  // Of the longer kind of address only what begins with 2 or 3 is public.
  if (host.startsWith('[')) return !/^\[[23]/.test(host) || host.startsWith('[2002:')
  return INSIDE_IPV4.test(`${host}.`) && /^[\d.]+$/.test(host) ? true : INSIDE_NAME.test(host)
}

/** A picture of the conversation as the page can show it. */
export interface ShownPicture {
  readonly src: string
  readonly name: string
  /** Where it lies on this computer. */
  readonly path?: string
}

/** The picture at an address that a message holds; undefined where the page has no way to it. */
export function pictureAt(address: string, name = '', sessionId?: string): ShownPicture | undefined {
  const src = /^https?:\/\//i.test(address) ? address : shownIn(sessionId, address)
  if (!src) return undefined
  const path = pathOfFileAddress(address)
  if (!path) return { src, name }
  const shown = { src, name: name || baseName(path) }
  return computerOf(sessionId) === undefined ? { ...shown, path } : shown
}

/** The picture that a file holds; undefined for every other file. */
export const pictureFile = (path: string, sessionId: string | undefined): ShownPicture | undefined =>
  classifyLinkTarget(path) === 'image-local' ? pictureAt(storedAddressOf(path), '', sessionId) : undefined

/** The address of a picture in a text: its own, or that of the file which it names. */
export function resolveMarkdownImageSrc(source: string, workingDir: string | null): string | undefined {
  if (/^(?:https?:\/\/|data:|marnu-media:\/\/)/i.test(source)) return source
  if (workingDir === null || !source) return undefined
  const path = pathOfFileAddress(source)
  if (path) return fileAddress(path)
  return /^(?!file:)[a-z][a-z\d+.-]+:/i.test(source) ? undefined : storedAddressOf(resolveLocalPath(source, workingDir))
}

/** The pictures that stand in a text. */
export function markdownPictures(text: string, workingDir: string | null, sessionId?: string): readonly ShownPicture[] {
  if (!text.includes('![')) return []
  const read = (node: Root | RootContent): readonly ShownPicture[] => {
    if (node.type !== 'element' || node.tagName !== 'img') return 'children' in node ? node.children.flatMap(read) : []
    const { src, alt } = node.properties
    const address = resolveMarkdownImageSrc(String(src ?? ''), workingDir)
    const isPicture = address && !leadsInside(address) && !mediaKindOf(address)
    const picture = isPicture && pictureAt(address, String(alt ?? ''), sessionId)
    return picture ? [picture] : []
  }
  return read(parseMarkdown(text))
}
