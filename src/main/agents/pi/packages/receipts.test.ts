import { expect, test } from 'vitest'
import { publicSource } from './receipts'

test.each([
  ['https://me:p@ss@host/me/tool.git?token=1#v1', 'https://host/me/tool.git'],
  ['git:https://me:p@ss@host/me/tool@v1', 'git:https://host/me/tool@v1'],
  ['https://me:p/ss@host/me/tool', 'https://[redacted-source]'],
  ['git:me:p@s/s@host/me/tool', 'git:host/me/tool'],
  ['git@host:me/tool@v1', 'git@host:me/tool@v1'],
  ['npm:@me/tool@^1.2', 'npm:@me/tool@^1.2'],
  ['file:/home/me/tool', 'tool'],
  ['C:\\Users\\me\\tool', 'tool'],
])('%s is shown as %s', (source, shown) => expect(publicSource(source)).toBe(shown))
