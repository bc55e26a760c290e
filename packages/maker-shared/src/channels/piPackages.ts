/** Packages of pi: installed, updated, switched off and removed. */
export const piPackageChannels = {}
