import { push, request } from './define'

/** What a package brings along, as far as its files tell without running them. */
export interface PiPackageContents {
  readonly extensions: readonly PiExtension[]
  readonly skills: readonly PiInstructions[]
  readonly prompts: readonly PiInstructions[]
  /** What its installation would run. That waits for the user, too. */
  readonly scripts: readonly PiInstallScript[]
}

/** A text that the model gets when it is called by its name, or when it fits. */
export interface PiInstructions {
  readonly name: string
  readonly description?: string
}

export interface PiExtension {
  /** Its path within the package. */
  readonly file: string
  readonly tools: readonly string[]
  readonly commands: readonly string[]
  /** It draws in the terminal, which is missing here. */
  readonly usesTerminal: boolean
}

export interface PiInstallScript {
  readonly packageName: string
  readonly command: string
}

/** A version of pi that a package was made for and that isn't known to be the one here. */
export interface PiRuntimeRequirement {
  readonly packageName: string
  readonly range: string
  readonly currentVersion?: string
  /** Null when that can't be told. */
  readonly compatible: boolean | null
  readonly reason?: 'legacy-runtime-package'
}

export interface PiPackage {
  readonly id: string
  /** As it was asked for. */
  readonly source: string
  readonly name: string
  readonly version?: string
  readonly description?: string
  /** Where its files lie. */
  readonly folder: string
  readonly isEnabled: boolean
  /** "changed": something else was approved before. Without an approval nothing of it is loaded. */
  readonly approval: 'not-needed' | 'needed' | 'changed' | 'given'
  /** Stands for every byte of it: an approval names what was seen. */
  readonly fingerprint: string
  readonly contents: PiPackageContents
  readonly requirements: readonly PiRuntimeRequirement[]
  /** Its files can't be looked at, so it isn't loaded. */
  readonly problem?: 'missing' | 'not-checkable'
}

export type PiPackageFailure =
  | 'invalid-source'
  | 'relative-path'
  | 'login-in-address'
  | 'package-not-found'
  | 'version-not-found'
  | 'source-unavailable'
  | 'program-missing'
  | 'nothing-for-pi'
  | 'not-checkable'
  | 'timed-out'
  | 'changed-meanwhile'
  | 'does-not-load'
  | 'failed'

export type PiPackageResult =
  | { readonly ok: true; readonly package: PiPackage }
  | {
      readonly ok: false
      readonly failure: PiPackageFailure
      /** What the program said last. */
      readonly detail?: string
    }

/** Packages of pi: installed, approved, updated, switched off and removed. */
export const piPackageChannels = {
  piPackages: {
    list: request<() => readonly PiPackage[]>('pi-packages:list'),
    /** Fetches a package without running anything of it. One that is there is replaced. */
    install: request<(source: string) => PiPackageResult>('pi-packages:install'),
    /** A failed update leaves the package as it was. */
    update: request<(id: string) => PiPackageResult>('pi-packages:update'),
    /** Lets exactly the content run that the user has seen. */
    approve: request<(id: string, fingerprint: string) => PiPackageResult>('pi-packages:approve'),
    setEnabled: request<(id: string, isEnabled: boolean) => void>('pi-packages:set-enabled'),
    remove: request<(id: string) => void>('pi-packages:remove'),
    onChanged: push('pi-packages:changed'),
  },
}
