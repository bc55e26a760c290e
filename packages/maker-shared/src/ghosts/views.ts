import type { GhostManifest, GhostRecommendation } from './manifest'

/** What the composer offers of a plug-in. */
export interface GhostComposerEntry {
  readonly key: string
  readonly manifest: Pick<GhostManifest, 'id' | 'name' | 'description' | 'command' | 'tools'>
  /** Everywhere and in this project. */
  readonly isEnabled: boolean
  readonly hasSkill: boolean
  readonly namespace: string | null
  readonly iconDataUrl?: string
}

/** What the user could do next with plug-ins. */
export interface GhostSuggestions {
  readonly sources: readonly {
    readonly key: string
    readonly name: string
    readonly isEnabled: boolean
    readonly items?: readonly GhostRecommendation[]
  }[]
  /** The keys of those that the user has called, the latest first. */
  readonly recentKeys: readonly string[]
  /** Installed last, and not used yet. */
  readonly newKey: string | null
}

/** It came with the app, and the user has removed it. */
export interface RestorableGhost {
  readonly id: string
  readonly name: string
  readonly version: string
  readonly manifest: GhostManifest
  readonly tier: string
  readonly description?: string
  readonly iconDataUrl?: string
}
