import fs from 'node:fs'
import path from 'node:path'
import { inspectPackage, modulesFolder } from './contents'
import type { PackagePrograms } from './packagePrograms'
import type { PackageSource } from './packageSources'

/** Makes up for what was held back when the package was fetched. Only for one that the user has approved. */
export async function runInstallScripts(
  programs: PackagePrograms,
  place: string,
  kind: Exclude<PackageSource['kind'], 'local'>,
): Promise<void> {
  const { installScripts, buildScript, contents } = await inspectPackage(place, kind)
  if (!contents.scripts.length) return
  const modules = modulesFolder(place, kind)
  if (fs.existsSync(modules)) await programs.runNpm(['rebuild'], path.dirname(modules))
  for (const name of installScripts) await programs.runNpm(['run', name], place)
  if (!buildScript) return
  // Nobody has seen the scripts of what is needed only to build it.
  await programs.runNpm(['install', '--include=dev', '--ignore-scripts', '--no-audit', '--no-fund'], place)
  await programs.runNpm(['run', buildScript], place)
}
