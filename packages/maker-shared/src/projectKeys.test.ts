/*
 * Checks that the many spellings of a project folder come down to one key, that malformed keys
 * give null, and that folder lists are thinned by that identity.
 */
import { expect, test } from 'vitest'
import { deviceProjectKey, folderOfProject, normalizeProjectKey, withoutRepeatedProjects } from './projectKeys'

test('a project that links lead to stands there once, by the path that was used last', () => {
  // Both keys belong to one project, so /work/app/ drops out after /links/app, while /work/apps
  // merely shares a prefix and stays.
  const linked = [['local:/links/app', 'local:/work/app']]
  const folders = ['/work/other', '/links/app', '/work/app/', '/work/apps']
  expect(withoutRepeatedProjects(folders, linked)).toEqual(['/work/other', '/links/app', '/work/apps'])
})

test.each([
  ['/work/api/', 'local:/work/api'],
  [' local:/work/api ', 'local:/work/api'],
  ['device:a%3Ab:/work/api/', 'device:a%3Ab:/work/api'],
  ['device:laptop:C:\\work\\api', 'device:laptop:C:/work/api'],
  ['remote:build-1:/srv/api', 'remote:build-1:/srv/api'],
  ['remote:build-1', null],
  ['device:%:/work/api', null],
  ['device::/work/api', null],
  ['device:laptop:', null],
  ['', null],
])('the key of %j', (written, key) => {
  expect(normalizeProjectKey(written)).toBe(key)
})

test('a folder of another computer is found again in its key, whatever the id holds', () => {
  // The colon in the id is stored as %3A, so the next plain colon marks where the folder begins.
  const key = deviceProjectKey('a:b', '/work/api') ?? ''
  expect([normalizeProjectKey(key), folderOfProject(key), folderOfProject('local:/work')]).toEqual([
    key,
    '/work/api',
    '/work',
  ])
})
