import { isGhostId } from '@marnu/maker-shared/ghosts/identity'
import type { GhostComposerEntry, GhostSuggestions } from '@marnu/maker-shared/ghosts/views'
import type { HostText } from '../../foundation/types'
import type { GhostPreferences } from '../preferences'
import type { InstalledGhost, InstalledGhosts } from '../types'

/** A plug-in that may be used here and now, or what an agent is told in its place. */
export type GhostVisibilityResult =
  | { readonly ok: true; readonly ghost: InstalledGhost }
  | {
      readonly ok: false
      readonly errorCode:
        | 'GHOST_NOT_FOUND'
        | 'GHOST_AMBIGUOUS'
        | 'GHOST_RETIRED'
        | 'GHOST_DISABLED_IN_WORKDIR'
        | 'GHOST_ASLEEP'
      readonly message: string
      /** Those that are called like this. */
      readonly candidates?: readonly { readonly ghostId: string; readonly namespace: string | null }[]
    }

interface Deps {
  readonly ghosts: Pick<InstalledGhosts, 'list' | 'find'>
  readonly preferences: Pick<GhostPreferences, 'disabledIn' | 'recent' | 'unused'>
  readonly t: HostText
}

export type GhostVisibility = ReturnType<typeof createGhostVisibility>

/** Which plug-ins somebody who works in a folder may see and use. */
export function createGhostVisibility({ ghosts, preferences, t }: Deps) {
  const refuse = (
    errorCode: Extract<GhostVisibilityResult, { ok: false }>['errorCode'],
    message: string,
  ): GhostVisibilityResult => ({ ok: false, errorCode, message })

  const notFound = () => refuse('GHOST_NOT_FOUND', t('newChat.pluginSetup.targetNotFound'))

  /** Of one that somebody has held on to: it may have been updated, switched off or removed since. */
  function check(held: InstalledGhost, folder?: string): GhostVisibilityResult {
    const ghost = ghosts.find(held.key)
    if (ghost?.revision !== held.revision) return notFound()
    if (ghost.retirement) return refuse('GHOST_RETIRED', t('settings.ghosts.retirement.agentNotice'))
    if (folder && preferences.disabledIn(folder).includes(ghost.key)) {
      return refuse('GHOST_DISABLED_IN_WORKDIR', t('newChat.pluginSetup.targetDisabledInWorkdir'))
    }
    return ghost.enabled ? { ok: true, ghost } : refuse('GHOST_ASLEEP', t('newChat.pluginSetup.targetDisabled'))
  }

  return {
    check,
    /**
     * By what an agent calls it: its id, or its key. Several namespaces can have one id; null is the root one, undefined
     * means any.
     */
    find(reference: string, folder?: string, namespace?: string | null): GhostVisibilityResult {
      if (namespace === undefined && !isGhostId(reference)) {
        const ghost = ghosts.find(reference)
        return ghost ? check(ghost, folder) : notFound()
      }
      const found = ghosts
        .list()
        .filter((ghost) => ghost.manifest.id === reference)
        .filter((ghost) => namespace === undefined || ghost.namespace === namespace)
      const [ghost, ...others] = found
      if (!ghost) return notFound()
      if (!others.length) return check(ghost, folder)
      const candidates = found.map(({ manifest, namespace }) => ({ ghostId: manifest.id, namespace }))
      const names = candidates.map((one) => one.namespace ?? 'null').join(', ')
      const message = `Several plug-ins have the id "${reference}". Say which one you mean by its namespace: ${names}.`
      return { ok: false, errorCode: 'GHOST_AMBIGUOUS', message, candidates }
    },
    /** All that can be used in the folder. */
    list: (folder?: string): readonly InstalledGhost[] => ghosts.list().filter((ghost) => check(ghost, folder).ok),

    /** With those that are switched off, which the user may switch on again. */
    composerEntries(folder?: string): readonly GhostComposerEntry[] {
      const disabled = folder ? preferences.disabledIn(folder) : []
      return ghosts
        .list()
        .filter(({ retirement }) => !retirement)
        .map(({ key, manifest, enabled, namespace, iconDataUrl }) => {
          const { id, name, description, command, tools, skill } = manifest
          const told = { id, name, ...(description && { description }), ...(command && { command }) }
          return {
            ...{ key, namespace, isEnabled: enabled && !disabled.includes(key), hasSkill: skill !== undefined },
            manifest: { ...told, ...(tools && { tools }) },
            ...(iconDataUrl && { iconDataUrl }),
          }
        })
    },
    suggestions(): GhostSuggestions {
      const listed = ghosts.list().filter(({ retirement }) => !retirement)
      const isListed = (key: string) => listed.some((ghost) => ghost.key === key)
      return {
        sources: listed.map(({ key, manifest: { name, recommendations }, enabled }) => ({
          ...{ key, name, isEnabled: enabled },
          ...(recommendations && { items: recommendations }),
        })),
        recentKeys: preferences.recent().filter(isListed),
        newKey: preferences.unused().find(isListed) ?? null,
      }
    },
  }
}
