import { classifyShellCommand, MAX_AUTO_REVIEW_ACTION_TEXT_CHARS } from '../src/main/permissionReview/shell'
import { median, printFigure } from './support/figure'

// What it costs to judge a command before it runs: of a usual length, and made to take long.

const ROOTS = [process.cwd()]
const fill = (part: string, length: number) => part.repeat(Math.ceil(length / part.length)).slice(0, length)

const USUAL: Readonly<Record<string, string>> = {
  'a chain of reads': 'grep -n "foo|bar" src/main/a.ts | head -20 && cat package.json; git log --oneline -5; ',
  'a chain of changes': 'mkdir -p build && cp src/a.ts build/a.ts && npm run build -- --out build; rm -rf build/tmp; ',
  'a text for a file': 'const answer = { value: 42, key: process.env.HOME } // a line of code\n',
}

const HOSTILE: Readonly<Record<string, string>> = {
  'open quotes': `'"`,
  'nested quotes': `"'\\"`,
  'open substitutions': '$(',
  'open substitutions in quotes': '"$(',
  backticks: '`\\`',
  'open braces': '{',
  'nested braces': '{a,',
  'lists in braces': '{a,b}',
  'patterns for hidden files': 'cat .*e*v* ',
  'long pattern': '.*',
  'patterns with classes': 'cat .[a-z]* ',
  'here-documents': 'a <<E\n',
  'nested shells': 'bash -c "',
  evals: 'eval ',
  'process substitutions': 'a <(',
  digits: '1',
  slashes: 'cat a/../',
  'git pathspecs': 'git diff -- a:b:',
  'sed commands': "sed -n '/a/p",
  variables: '${a',
  'find commands': 'find . -exec ',
  'xargs': 'xargs ',
  'wrappers': 'env A=b ',
}

function measure(command: string, prefix = ''): number {
  const times = Array.from({ length: 15 }, () => {
    const started = performance.now()
    classifyShellCommand(prefix + command, ROOTS, { destructivePathResolution: 'host' })
    return performance.now() - started
  })
  return median(times)
}

for (const command of Object.values(USUAL)) for (let round = 0; round < 20; round++) measure(fill(command, 1_000))

for (const [name, part] of Object.entries(USUAL)) {
  const command = name === 'a text for a file' ? `cat > a.ts <<'EOF'\n${fill(part, 970)}\nEOF` : fill(part, 1_000)
  printFigure(`judging ${name} of 1,000 characters, ms`, measure(command), undefined, { atMost: 1 })
}

const LENGTH = MAX_AUTO_REVIEW_ACTION_TEXT_CHARS
const hostile = Object.entries(HOSTILE).map(([name, part]) => {
  const value = measure(fill(part, LENGTH))
  return { name, value, growth: value / measure(fill(part, LENGTH / 4)) }
})
if (process.env.VERBOSE) console.error(hostile)
const slowest = hostile.reduce((one, other) => (other.value > one.value ? other : one))
printFigure(`judging the worst of ${hostile.length} hostile commands (${slowest.name}), ms`, slowest.value, undefined, { atMost: 50 })
