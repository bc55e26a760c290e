/*
 * Works out the facts and folders that the shell starts with, from the platform, the environment
 * and the home folder. The configuration folder is found first, because the default user data
 * folder lies in it and the Linux file that names the desktop and download folders is read from
 * it. Nothing is created here.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { brandUserDataDirName, CURRENT_MARNU_REGION } from '@marnu/maker-shared/brandIdentity'
import type { ShellFacts, ShellPaths } from './types'

type Env = Readonly<Record<string, string | undefined>>

/**
 * A platform other than macOS and Windows is reported as linux, and the app counts as packaged
 * unless the variable is exactly "1".
 */
export function readFacts(version: string, env: Env = process.env): ShellFacts {
  return {
    platform: process.platform === 'darwin' || process.platform === 'win32' ? process.platform : 'linux',
    version,
    packaged: env.TOVRA_UNPACKAGED !== '1',
    // The plural rules know the locale at once; most others first load tables that hold up the window by 20 ms.
    locale: new Intl.PluralRules().resolvedOptions().locale,
  }
}

export function readPaths(appRoot: string, env: Env = process.env): ShellPaths {
  const home = os.homedir()
  const config = configurationDir(home, env)
  // An empty variable counts as unset, and a relative one is resolved against the working
  // directory. The logs and crash dumps move with this folder; config does not.
  const userData = path.resolve(
    env.TOVRA_USER_DATA_DIR || path.join(config, brandUserDataDirName(CURRENT_MARNU_REGION)),
  )
  return {
    userData,
    logs: path.join(userData, 'logs'),
    crashDumps: path.join(userData, 'crash-dumps'),
    app: appRoot,
    workers: path.join(appRoot, 'dist/workers'),
    resources: path.join(appRoot, 'resources'),
    temp: os.tmpdir(),
    home,
    desktop: userDir('DESKTOP', home, config) ?? path.join(home, 'Desktop'),
    downloads: userDir('DOWNLOAD', home, config) ?? path.join(home, 'Downloads'),
    config,
  }
}

function configurationDir(home: string, env: Env): string {
  if (process.platform === 'darwin') return path.join(home, 'Library/Application Support')
  if (process.platform === 'win32') return env.APPDATA || path.join(home, 'AppData/Roaming')
  // A relative XDG_CONFIG_HOME is ignored, as its meaning would change with the working directory.
  return env.XDG_CONFIG_HOME && path.isAbsolute(env.XDG_CONFIG_HOME) ? env.XDG_CONFIG_HOME : path.join(home, '.config')
}

/** Linux desktops let the user move and translate the well-known folders. */
function userDir(name: 'DESKTOP' | 'DOWNLOAD', home: string, config: string): string | undefined {
  if (process.platform !== 'linux') return undefined
  try {
    const text = fs.readFileSync(path.join(config, 'user-dirs.dirs'), 'utf8')
    // With the home /home/a, the line XDG_DOWNLOAD_DIR="$HOME/Net" gives /home/a/Net. The m flag
    // lets ^ match at any line, and a line commented out with # does not match.
    const value = text.match(new RegExp(`^XDG_${name}_DIR="(.+)"`, 'm'))?.[1]?.replace(/^\$HOME/, home)
    return value && path.isAbsolute(value) ? value : undefined
  } catch {
    return undefined // without the file the usual names hold
  }
}
