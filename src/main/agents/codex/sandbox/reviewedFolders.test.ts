import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { findKeptFromReview } from './reviewedFolders'

let root = ''
beforeEach(() => {
  root = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-reviewed-')))
})
afterEach(() => fs.rmSync(root, { recursive: true }))

const write = (name: string) => {
  fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true })
  fs.writeFileSync(path.join(root, name), '')
}

it('keeps keys from a review, and nothing else that a project has for agents', async () => {
  for (const name of ['.claude/skills/a/SKILL.md', '.claude/settings.local.json', '.codex/config.toml', 'a/.env']) {
    write(name)
  }
  const kept = await findKeptFromReview([root])
  expect(kept.map((place) => path.relative(root, place)).toSorted()).toEqual(['.claude/settings.local.json', 'a/.env'])
})

it('refuses a review from which it could not keep every key', async () => {
  for (let at = 0; at <= 300; at++) write(`${at}.pem`)
  await expect(findKeptFromReview([root])).rejects.toThrow('too many')
})
