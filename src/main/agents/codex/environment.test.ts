/*
 * Checks the filter on variables and the home that is set in their place.
 */
import path from 'node:path'
import { expect, it } from 'vitest'
import { codexEnvironment } from './environment'

it('keeps what leads Codex elsewhere out, and what the user needs for it in', () => {
  const home = path.resolve('/home/ada/.codex')
  const kept = { CODEX_CA_CERTIFICATE: '/company.pem', CODEX_GITHUB_PERSONAL_ACCESS_TOKEN: 'token', EDITOR: 'vi' }
  const others = { CODEX_HOME: home, CODEX_ACCESS_TOKEN: 'a', CODEX_THREAD_ID: 'b', OPENAI_API_KEY: 'c' }
  // CODEX_HOME is taken out of the result first: the one passed in must not survive, yet the
  // function sets the name anew to its second argument.
  const { CODEX_HOME, ...passed } = codexEnvironment({ ...kept, ...others }, path.resolve('/data/codex-home'))
  expect(CODEX_HOME).toBe(path.resolve('/data/codex-home'))
  expect(passed).toMatchObject(kept)
  for (const name of Object.keys(others)) expect(passed).not.toHaveProperty(name)
})
