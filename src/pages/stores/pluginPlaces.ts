import { ghostKeyOf } from '@marnu/maker-shared/ghosts/identity'
import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { isRecord } from '@marnu/maker-shared/records'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { inUse } from './inUse'
import { ownerPreference } from './ownerPreference'

/** A screen of a plug-in's own. */
export interface PluginScreen {
  readonly key: string
  readonly title: string
  /** Only a small one is kept for the next start. */
  readonly iconDataUrl?: string
}

const MAX_ICON_CHARS = 20_000
const MAX_NAMES = 500

export interface PluginPlaces {
  /** By title. Those of last time until the host has answered. */
  readonly screens: readonly PluginScreen[]
  /** The keys of those that stand in the sidebar, in its order. */
  readonly shown: readonly string[]
  /** All that the user has had. */
  readonly known: readonly string[]
  /** They came later, and wait where the other screens are. */
  readonly unseen: readonly string[]
  /** One of them has something to tell the user. */
  readonly hasNews: boolean
}

const texts = (value: unknown): readonly string[] =>
  Array.isArray(value) ? [...new Set(value.filter((one): one is string => typeof one === 'string'))] : []

/** Where the sidebar has the screens of plug-ins, for each owner. */
export const pluginPlaces = ownerPreference('pluginPlaces', (stored): PluginPlaces => {
  const { screens, shown, known, unseen, hasNews } = isRecord(stored) ? stored : {}
  return {
    screens: (Array.isArray(screens) ? screens : []).filter(
      (one): one is PluginScreen => isRecord(one) && typeof one.key === 'string' && typeof one.title === 'string',
    ),
    ...{ shown: texts(shown), known: texts(known), unseen: texts(unseen), hasNews: hasNews === true },
  }
})

/** By key, also of those that are gone: conversations still tell of them. */
const pluginNames = ownerPreference(
  'pluginNames',
  (stored): Readonly<Record<string, string>> =>
    Object.fromEntries(
      Object.entries(isRecord(stored) ? stored : {}).filter(
        (one): one is [string, string] => typeof one[1] === 'string',
      ),
    ),
)

/** The name of the plug-in that an agent means, by its key or its id. */
export function pluginNameOf(reference: string): string {
  const names = pluginNames().getSnapshot()
  const key = [reference, ghostKeyOf({ namespace: null, ghostId: reference })].find((one) => Object.hasOwn(names, one))
  return (key !== undefined && names[key]) || reference
}

/** The first screens go into the sidebar by themselves; of those that come later the user decides. */
export function placePlugins(
  places: PluginPlaces,
  installed: readonly Pick<InstalledGhostView, 'key' | 'manifest' | 'isEnabled' | 'retirement' | 'iconDataUrl'>[],
  locale: string,
): PluginPlaces {
  const { compare } = new Intl.Collator(locale, { sensitivity: 'base' })
  const screens = installed
    .flatMap(({ key, isEnabled, iconDataUrl = '', manifest: { name, mainView } }) => {
      const icon = iconDataUrl && iconDataUrl.length <= MAX_ICON_CHARS && { iconDataUrl }
      return isEnabled && mainView ? [{ key, title: mainView.title ?? name, ...icon }] : []
    })
    .sort((a, b) => compare(a.title, b.title) || (a.key < b.key ? -1 : 1))
  const keys = screens.map(({ key }) => key)
  const fresh = keys.filter((key) => !places.known.includes(key))
  const isFirst = !places.known.length
  return {
    screens,
    shown: isFirst ? [...places.shown, ...fresh] : places.shown,
    known: [...places.known, ...fresh],
    unseen: isFirst ? [] : [...places.unseen.filter((key) => keys.includes(key)), ...fresh],
    hasNews: installed.some(({ retirement }) => retirement?.isUnread),
  }
}

export function showInSidebar(key: string, isShown: boolean): void {
  const places = pluginPlaces()
  const { shown, unseen, ...others } = places.getSnapshot()
  const without = (keys: readonly string[]) => keys.filter((one) => one !== key)
  places.set({ ...others, shown: [...without(shown), ...(isShown ? [key] : [])], unseen: without(unseen) })
}

/** Changes the place with the next one that shows: one that is switched off keeps its own. */
export function withMoved({ screens, shown }: Pick<PluginPlaces, 'screens' | 'shown'>, key: string, by: -1 | 1) {
  const inSight = shown.filter((one) => screens.some((screen) => screen.key === one))
  const next = inSight[inSight.indexOf(key) + by]
  if (next === undefined) return shown
  return shown.map((one) => (one === key ? next : one === next ? key : one))
}

export function moveInSidebar(key: string, by: -1 | 1): void {
  const places = pluginPlaces()
  const now = places.getSnapshot()
  places.set({ ...now, shown: withMoved(now, key, by) })
}

/** The user has looked at where they wait. */
export function seePlugins(): void {
  const places = pluginPlaces()
  const now = places.getSnapshot()
  if (now.unseen.length) places.set({ ...now, unseen: [] })
}

/** The host is busy with what the window needs first. */
const LATER_MS = 4000

/** Keeps them in step with what is installed until the answer is called. Without plug-ins in use nobody asks for any. */
export function followPlugins(): () => void {
  const places = pluginPlaces()
  const names = pluginNames()
  const place = (ghosts: readonly InstalledGhostView[]) => {
    places.set(placePlugins(places.getSnapshot(), ghosts, document.documentElement.lang))
    const known = Object.entries(names.getSnapshot())
    const now = new Map([...known, ...ghosts.map(({ key, manifest }) => [key, manifest.name] as const)])
    names.set(Object.fromEntries([...now].slice(-MAX_NAMES)))
  }
  const ask = () =>
    hostBridge.ghosts
      .list()
      .then(place, (error: unknown) => createPageLogger('plug-ins').warn('the sidebar stays as it was', { error }))
  const timer = setTimeout(() => inUse().getSnapshot().plugins && void ask(), LATER_MS)
  const stop = hostBridge.ghosts.onChanged(({ ghosts }) => place(ghosts))
  return () => {
    clearTimeout(timer)
    stop()
  }
}
