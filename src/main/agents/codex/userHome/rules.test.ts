/*
 * Gives withoutAllowing four rules joined by newlines and expects the two holding ones back
 * unchanged.
 */
import { expect, it } from 'vitest'
import { withoutAllowing } from './rules'

it('keeps the rules that hold a command back, and none that allows one', () => {
  // The quoted parenthesis, the escaped quote and the remark must not end a rule early.
  const held = [
    'prefix_rule(pattern=["rm", ")"], decision="forbidden", justification="it\\"s ( gone")',
    'prefix_rule(\n    pattern = ["git", ["push", "fetch"]], # (always\n    decision = "prompt",\n)',
  ]
  const allowed = ['prefix_rule(pattern=["ls"])', 'prefix_rule(pattern=["npm"], decision="allow")']
  const rules = [allowed[0], held[0], allowed[1], held[1]].join('\n')
  expect(withoutAllowing(rules)).toBe(`${held.join('\n')}\n`)
})
