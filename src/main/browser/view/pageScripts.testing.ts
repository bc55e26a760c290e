/*
 * Bundles the two page scripts from their sources with esbuild, in memory only, so that tests can
 * evaluate the text. A build without output gives an empty script.
 */
import path from 'node:path'
import { build } from 'esbuild'
import type { PageScriptSources } from './pageScripts'

/** The scripts of pages, as the app's build makes them. */
export async function buildPageScripts(): Promise<PageScriptSources> {
  const folder = path.resolve(import.meta.dirname, '../../../bridge/webPage')
  const scriptOf = async (name: string) => {
    const { outputFiles } = await build({ entryPoints: [path.join(folder, name)], bundle: true, write: false })
    return outputFiles[0]?.text ?? ''
  }
  return { beside: await scriptOf('main.ts'), among: await scriptOf('apis.ts') }
}
