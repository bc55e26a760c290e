import { createRequire } from 'node:module'

/** The search program that comes with the app, or null where there is none for this computer. */
export function findRipgrep(): string | null {
  const name = process.platform === 'win32' ? 'rg.exe' : 'rg'
  try {
    const ofApp = createRequire(import.meta.url)
    // The package for the platform belongs to the one that chooses it.
    return createRequire(ofApp.resolve('@vscode/ripgrep')).resolve(
      `@vscode/ripgrep-${process.platform}-${process.arch}/bin/${name}`,
    )
  } catch {
    return null
  }
}
