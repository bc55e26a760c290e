import { expect, test } from 'vitest'
import { withoutRepeatedProjects } from './projectKeys'

test('a project that links lead to stands there once, by the path that was used last', () => {
  const linked = [['local:/links/app', 'local:/work/app']]
  const folders = ['/work/other', '/links/app', '/work/app/', '/work/apps']
  expect(withoutRepeatedProjects(folders, linked)).toEqual(['/work/other', '/links/app', '/work/apps'])
})
