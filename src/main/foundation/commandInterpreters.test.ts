/*
 * Holds runsInterpreter to a table of commands: true where an interpreter may run, false where its
 * name is merely an argument or part of a file's name.
 */
import { expect, it } from 'vitest'
import { runsInterpreter } from './commandInterpreters'

// The 30,000 letters name no interpreter; they exceed the 20,000 looked at.
it.each([
  ['sh', true],
  ['cat src/a.ts | sh', true],
  ['echo x |\n  /bin/bash -s', true],
  ['A=1 sudo -u ann python3.12 -c "x"', true],
  ['ls | xargs -n1 sh -c', true],
  ['"node" build.mjs', true],
  ['(cd a && ./run/bash x)', true],
  ['if true; then ruby x; fi', true],
  ['echo $(perl x)', true],
  ['cat a | uv run python', true],
  ['cat a | npx tsx', true],
  ['cat a | poetry run python', true],
  ['cat a | docker exec -i c sh', true],
  ['cat a | make -f -', true],
  ['make release', false],
  ['x'.repeat(30_000), true],
  ['touch sh', false],
  ['git log -- python', false],
  ['npm test && cat docs/node', false],
  ['./shell.sh', false],
])('%.40s: %s', (command, expected) => expect(runsInterpreter(command)).toBe(expected))
