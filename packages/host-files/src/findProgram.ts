import { constants } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

/** A program on the path of this environment, else at one of its usual places. */
export async function findProgram(
  name: string,
  env: Readonly<Record<string, string | undefined>>,
  usualPlaces: readonly string[] = [],
): Promise<string | undefined> {
  const searched = Object.entries(env).find(([key]) => key.toUpperCase() === 'PATH')?.[1] ?? ''
  return findFirstProgram([...searched.split(path.delimiter).map((folder) => path.join(folder, name)), ...usualPlaces])
}

export async function findFirstProgram(places: readonly string[]): Promise<string | undefined> {
  for (const file of places) if (path.isAbsolute(file) && (await isProgram(file))) return file
  return undefined
}

export async function isProgram(file: string): Promise<boolean> {
  try {
    await fs.access(file, constants.X_OK)
    return (await fs.stat(file)).isFile()
  } catch {
    return false // It isn't there, or not for this user.
  }
}
