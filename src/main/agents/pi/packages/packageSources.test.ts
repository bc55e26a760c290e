import path from 'node:path'
import { expect, test } from 'vitest'
import { isRelativeLocalPiPackageSource, readPackageSource } from './packageSources'

test.each([
  ['pi-tool', 'npm:pi-tool', 'npm:pi-tool'],
  [' npm:@me/tool@^1.2 ', 'npm:@me/tool@^1.2', 'npm:@me/tool'],
  ['https://github.com/Me/tool.git#v1', 'git:https://github.com/Me/tool.git@v1', 'git:github.com/me/tool'],
  ['git:github.com/me/tool@v1', 'git:github.com/me/tool@v1', 'git:github.com/me/tool'],
  ['git@github.com:me/tool', 'git:git@github.com:me/tool', 'git:github.com/me/tool'],
  ['ssh://git@host:2222/me/tool', 'git:ssh://git@host:2222/me/tool', 'git:host/me/tool'],
  ['./tool', '/work/tool', 'local:/work/tool'],
  ['file:/mine/tool', '/mine/tool', 'local:/mine/tool'],
])('%s is one', (text, source, identity) => {
  expect(readPackageSource(text, path.resolve('/work'))).toMatchObject({ source, identity })
})

test.each([
  ['--global', 'invalid-source'],
  ['npm:--prefix=/', 'invalid-source'],
  ['tool@file:/etc', 'invalid-source'],
  ['tool@npm:other', 'invalid-source'],
  ['npm:../../tool', 'invalid-source'],
  ['npm:..', 'invalid-source'],
  ['tool other', 'invalid-source'],
  ['https://github.com/me/tool@--upload-pack=evil', 'invalid-source'],
  ['git:github.com/../../tool', 'invalid-source'],
  ['https://github.com/me/%2e%2e/tool', 'invalid-source'],
  ['ssh://-oProxyCommand=evil@host/me/tool', 'invalid-source'],
  ['git:ext::sh -c evil', 'invalid-source'],
  ['https://me:secret@github.com/me/tool', 'login-in-address'],
  ['https://github.com/me/tool?token=secret', 'login-in-address'],
  ['../tool', 'relative-path'],
])('%s is none', (text, failure) => expect(readPackageSource(text)).toBe(failure))

test('a path that needs a folder to begin at is known as one', () => {
  const relative = ['./pkg', '..\\pkg', 'C:pkg', 'file:pkg', 'sub/dir', '..']
  const others = ['/abs', 'C:\\abs', 'file:/abs', 'git:host/me/pkg', 'git@host:me/pkg', '@me/pkg@1.0.0', 'pkg', '']
  expect([...relative, ...others].filter(isRelativeLocalPiPackageSource)).toEqual(relative)
})
