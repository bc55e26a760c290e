// Finds regular expressions whose time grows faster than the text they are given. One answer of a tool, one file of a
// stranger that meets such a pattern on the host's loop stops every session and window.
import fs from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { root } from '../lib/run.mjs'

/** In the pattern's line or the one before, this says why its text is always short. */
const ALLOWED = /\/\/ Short text: \S/
const LIMIT_MS = 1500

/** A line for each pattern in these files. */
export function findSlowPatterns(files) {
  const require = createRequire(path.join(root, 'scripts/slowPatterns/package.json'))
  const { parse } = require('@babel/parser')
  const traverse = require('@babel/traverse').default
  const { checkSync } = require('recheck')
  const found = []
  for (const file of files) {
    const text = fs.readFileSync(path.join(root, file), 'utf8')
    const lines = text.split('\n')
    const plugins = ['typescript', ...(file.endsWith('x') ? ['jsx'] : [])]
    traverse(parse(text, { sourceType: 'module', plugins }), {
      RegExpLiteral({ node }) {
        const { line } = node.loc.start
        if (ALLOWED.test(lines[line - 1]) || ALLOWED.test(lines[line - 2] ?? '')) return
        const flags = node.flags.replace('v', 'u').replace('d', '')
        const { status, complexity } = checkSync(node.pattern, flags, { timeout: LIMIT_MS })
        if (status === 'safe') return
        const growth = !complexity
          ? 'in a way that nobody could find out in time'
          : complexity.type === 'exponential'
            ? 'exponentially'
            : `with length^${complexity.degree}`
        found.push(`${file}:${line} grows ${growth}: /${node.pattern}/`)
      },
    })
  }
  return found
}
