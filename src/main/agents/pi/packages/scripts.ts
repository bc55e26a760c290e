import path from 'node:path'
import { foldersWithScripts, inspectPackage } from './contents'
import type { PackagePrograms } from './packagePrograms'
import type { PackageSource } from './packageSources'
import { modulesFolder } from './resources'

/** Makes up for what was held back when the package was fetched. Only for one that the user has approved. */
export async function runInstallScripts(
  programs: PackagePrograms,
  place: string,
  kind: Exclude<PackageSource['kind'], 'local'>,
): Promise<void> {
  const { installScripts, buildScript, contents } = await inspectPackage(place, kind)
  if (!contents.scripts.length) return
  const modules = modulesFolder(place, kind)
  // Each by its place: there can be others that came along unseen. On Windows a shell reads the names.
  const held = (await foldersWithScripts(modules)).filter((folder) => /^[\w@./~-]+$/.test(folder))
  if (held.length) await programs.runNpm(['rebuild', ...held.map((folder) => `./${folder}`)], path.dirname(modules))
  for (const name of installScripts) await programs.runNpm(['run', '--ignore-scripts', name], place)
  if (!buildScript) return
  // Nobody has seen the scripts of what is needed only to build it.
  await programs.runNpm(['install', '--include=dev', '--ignore-scripts', '--no-audit', '--no-fund'], place)
  await programs.runNpm(['run', buildScript], place)
}
