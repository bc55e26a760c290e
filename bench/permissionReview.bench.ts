/*
 * Times classifyShellCommand on two kinds of text: everyday commands of about 1,000 characters,
 * and fragments repeated up to the longest text that is judged. The everyday ones are held to a
 * fixed time. The fragments are timed at a quarter of the length and at the whole, and out of
 * these pairs come the slowest fragment and the one whose time grows most steeply.
 */
import { classifyShellCommand, MAX_AUTO_REVIEW_ACTION_TEXT_CHARS } from '../src/main/permissionReview/shell'
import { printFigure } from './support/figure'

// What it costs to judge a command before it runs: of a usual length, and made to take long.

const ROOTS = [process.cwd()]
/**
 * Rounds the copies up and cuts the rest, so the length is exact: 3 characters filled to 10 make 4
 * copies, 12 characters, cut to 10.
 */
const fill = (part: string, length: number) => part.repeat(Math.ceil(length / part.length)).slice(0, length)

const USUAL: Readonly<Record<string, string>> = {
  'a chain of reads':
    'grep -n "createLogger|openLog" src/main/start.ts src/main/bootstrap.ts | head -20 && cat package.json | jq ".scripts"; git log --oneline -5 -- src/main/start.ts; ',
  'a chain of changes':
    'mkdir -p build/parts && cp src/main/start.ts build/parts/start.ts && npm run build -- --out build/parts; rm -rf build/tmp; ',
  'a file in a here-document': 'const answer = { value: 42, key: process.env.HOME } // a line of code\n',
}

/** Each is repeated up to the longest text that is judged. */
const HOSTILE: readonly string[] = [
  ...[`'"`, `"'\\"`, '$(', '"$(', '`\\`', '{', '{a,', '{a,b}', 'a <(', '${a', 'a <<E\n', '[', '1', 'a;', 'a='],
  ...[
    'cat .*e*v* ',
    'cat .[a-z]*q ',
    'cat a/../',
    '.*',
    'a.',
    'a://',
    'git diff -- a:b:',
    "sed -n '/a/p",
    "sed '[",
    'env A=b ',
  ],
  ...['bash -c "', 'eval ', 'xargs ', 'find . -exec ', 'parallel "a b" ', 'pwsh -c ', 'pwsh -c "(', 'pwsh -c "{'],
]

/** What it takes by itself: a busy computer only adds to it. */
function measure(command: string, rounds: number): number {
  const times = Array.from({ length: rounds }, () => {
    const started = performance.now()
    classifyShellCommand(command, ROOTS, { destructivePathResolution: 'host' })
    return performance.now() - started
  })
  return Math.min(...times)
}

for (const [name, part] of Object.entries(USUAL)) {
  const isFile = name.includes('here-document')
  // The frame of the here-document has 23 characters, so 970 of content make 993 and stay within
  // the 1,000 that the figure names.
  const command = isFile ? `cat > a.ts <<'EOF'\n${fill(part, 970)}\nEOF` : fill(part, 1_000)
  // The result is dropped: these rounds let the engine compile the code before the ones that
  // count.
  measure(command, 200)
  printFigure(`judging ${name} of 1,000 characters, ms`, measure(command, 101), undefined, { atMost: 1 })
}

const hostile = HOSTILE.map((part) => {
  // A quarter of the text first, then all of it. Time in proportion to the length gives a growth
  // of about 4.
  const [short, long] = [4, 1].map((share) => measure(fill(part, MAX_AUTO_REVIEW_ACTION_TEXT_CHARS / share), 5))
  return { part, time: long ?? 0, growth: (long ?? 0) / (short ?? 1) }
})
/**
 * Also the start value of the search below, which so has an answer when no fragment takes more
 * than 10 ms.
 */
const slowest = hostile.reduce((one, other) => (other.time > one.time ? other : one))
// Sixteen would be the square.
const steepest = hostile
  .filter(({ time }) => time > 10)
  .reduce((one, other) => (other.growth > one.growth ? other : one), slowest)
printFigure(`judging 16,000 hostile characters, ${JSON.stringify(slowest.part)}, ms`, slowest.time, undefined, {
  atMost: 150,
})
printFigure(
  `four times the text takes so many times as long, ${JSON.stringify(steepest.part)}`,
  steepest.growth,
  undefined,
  {
    atMost: 12,
  },
)
