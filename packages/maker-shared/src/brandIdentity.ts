// Every name, id, scheme and directory under which the product is known, in each region it is built for.

export type MarnuRegion = 'cn' | 'global' | 'dev'

type DeepReadonly<T> = { readonly [K in keyof T]: T[K] extends object ? DeepReadonly<T[K]> : T[K] }

interface BrandIdentity {
  displayName: string
  executableName: string
  executableNameByRegion: Record<MarnuRegion, string>
  appIdByRegion: Record<MarnuRegion, string>
  primaryScheme: string
  legacySchemes: string[]
  userDataDirName: string
  userDataDirNameByRegion: Record<MarnuRegion, string>
  legacyUserDataDirNames: string[]
  legacyUserDataDirNamesByRegion: Record<MarnuRegion, string[]>
  /** Where dialogue workspaces of older versions lay. */
  legacyDialogueUserDataDirNamesByRegion: Record<MarnuRegion, string[]>
  cdnPrefix: string
  updaterName: string
  dbFilePrefix: string
  legacyDbFilePrefixes: string[]
}

export const BRAND_IDENTITY: DeepReadonly<BrandIdentity> = deepFreeze({
  displayName: 'Marnu',
  executableName: 'Marnu',
  executableNameByRegion: { cn: 'Marnu', global: 'Marnu', dev: 'MarnuDev' },
  appIdByRegion: { cn: 'com.pelim.marnucn', global: 'com.pelim.marnu', dev: 'com.pelim.marnudev' },
  primaryScheme: 'marnu',
  legacySchemes: ['tovra-maker'],
  userDataDirName: 'Marnu',
  userDataDirNameByRegion: { cn: 'Marnu', global: 'MarnuGlobal', dev: 'MarnuDev' },
  legacyUserDataDirNames: ['tovra-maker'],
  legacyUserDataDirNamesByRegion: { cn: ['tovra-maker'], global: [], dev: [] },
  legacyDialogueUserDataDirNamesByRegion: { cn: ['tovra-maker'], global: [], dev: [] },
  cdnPrefix: 'marnu',
  updaterName: 'marnu-updater',
  dbFilePrefix: 'marnu',
  legacyDbFilePrefixes: ['tovra-maker'],
})

export const BRAND_NAME = BRAND_IDENTITY.displayName

/** The bundler replaces this name when a build is made for another region than "global". */
declare const __MARNU_REGION__: string | undefined

export const CURRENT_MARNU_REGION: MarnuRegion = buildRegion()

export function brandExecutableName(region: MarnuRegion): string {
  return BRAND_IDENTITY.executableNameByRegion[region]
}

export function brandUserDataDirName(region: MarnuRegion): string {
  return BRAND_IDENTITY.userDataDirNameByRegion[region]
}

/** The directories in which this build looks for the data of older versions. */
export function legacyBrandUserDataDirNames(): readonly string[] {
  return BRAND_IDENTITY.legacyUserDataDirNamesByRegion[CURRENT_MARNU_REGION]
}

/** The schemes the app answers, the primary one first. */
export const DEEP_LINK_SCHEMES: readonly string[] = [BRAND_IDENTITY.primaryScheme, ...BRAND_IDENTITY.legacySchemes]

/** Links that the app builds itself begin with this. */
export const DEEP_LINK_URL_PREFIX = `${BRAND_IDENTITY.primaryScheme}://`

function buildRegion(): MarnuRegion {
  const region = typeof __MARNU_REGION__ === 'string' ? __MARNU_REGION__ : 'global'
  if (region === 'cn' || region === 'global' || region === 'dev') return region
  throw new Error(`unknown build region: ${region}`)
}

function deepFreeze<T extends object>(value: T): T {
  for (const member of Object.values(value)) if (typeof member === 'object' && member !== null) deepFreeze(member)
  return Object.freeze(value)
}
