import path from 'node:path'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { readText } from './packageText'

const MAX_MANIFEST_BYTES = 1024 * 1024

export const RESOURCE_KINDS = ['extensions', 'skills', 'prompts', 'themes'] as const

export type ResourceKind = (typeof RESOURCE_KINDS)[number]

/** What a manifest says that belongs to pi. */
export type NamedResources = Readonly<Partial<Record<ResourceKind, readonly string[]>>>

export async function readManifest(folder: string): Promise<JsonRecord> {
  const text = await readText(path.join(folder, 'package.json'), MAX_MANIFEST_BYTES)
  return parseJsonRecord(text?.replace(/^\uFEFF/, '')) ?? {}
}

/** A few signs are enough to keep the app, and pi after it, busy for hours. Nobody needs such a pattern to name files. */
export function isEndless(entry: string): boolean {
  if (!/^!|[*?]/.test(entry)) return false
  const count = (signs: RegExp, text = entry) => text.match(signs)?.length ?? 0
  const hasManyStars = entry.split('/').some((name) => count(/\*+/g, name) > 2)
  return count(/[{,]/g) > 10 || count(/\*\*/g) > 2 || hasManyStars || /\{[^{}]*\.\.|[?*+@!]\(/.test(entry)
}

/** Nothing where pi goes by the names of the folders. Like pi, it overlooks a list that holds anything but texts. */
export function namedResources({ pi }: JsonRecord): NamedResources | undefined {
  const lists = RESOURCE_KINDS.flatMap((kind) => {
    const entries: unknown = isRecord(pi) ? pi[kind] : undefined
    return Array.isArray(entries) && entries.every((entry) => typeof entry === 'string') ? [[kind, entries]] : []
  })
  return lists.length ? Object.fromEntries(lists) : undefined
}
