import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from '../foundation/errorCode'
import { SkillError } from './refusal'

/** Whatever is there already was made by somebody else, and stays. */
export async function requireFreePlaces(places: readonly string[]): Promise<void> {
  for (const place of places) if (await isTaken(place)) throw new SkillError('in-the-way', place)
}

export async function makeLinks(places: readonly string[], folder: string): Promise<void> {
  for (const place of places) {
    await fs.mkdir(path.dirname(place), { recursive: true })
    await fs.symlink(folder, place, 'junction')
  }
}

/** Takes these links away again, as far as they still lead to the folder. */
export async function removeLinks(places: readonly string[], folder: string): Promise<void> {
  for (const place of places) if (await leadsTo(place, folder)) await fs.unlink(place)
}

export async function leadsTo(place: string, folder: string): Promise<boolean> {
  try {
    return path.resolve(path.dirname(place), await fs.readlink(place)) === path.resolve(folder)
  } catch (error) {
    // It is gone, or no link.
    if (['ENOENT', 'ENOTDIR', 'EINVAL', 'UNKNOWN'].includes(errorCode(error) ?? '')) return false
    throw error
  }
}

const isTaken = (place: string) =>
  fs.lstat(place).then(
    () => true,
    (error) => {
      if (errorCode(error) === 'ENOENT') return false
      throw error
    },
  )
