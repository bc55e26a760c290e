/*
 * Pins down which paths are read out of a shell command's text, and that long input doesn't stall
 * the reading. One table pairs commands with the complete list of files expected, the other feeds
 * huge repetitive texts to the same function and looks only at the time taken.
 */
import { expect, test } from 'vitest'
import { extractCommandOutputPathCandidates } from './producedFiles'

// An empty list is a result in its own right: the row must yield no file, as with `-gt` or a copy
// to another host.
test.each<[string, string[]]>([
  ['echo "a > b" > out.txt 2>&1', ['out.txt']],
  ['ls -l >> "my list.txt" 2>/dev/null', ['my list.txt']],
  ['sort a.txt | tee -a b.txt c.txt', ['b.txt', 'c.txt']],
  ['cd sub && pandoc a.md -o ./a.pdf && cat a.pdf', ['sub/a.pdf']],
  ['curl -o /tmp/a.json https://x.test/a.json; ssh -o BatchMode=yes x.test', ['/tmp/a.json']],
  ['grep -o name.txt notes && test 3 -gt 2 && f() { x=>1; }', []],
  ['cp a.txt b.txt out/', ['out/a.txt', 'out/b.txt']],
  ['mv a.txt b.txt', ['b.txt']],
  ['cp -t out a.txt b/c.txt', ['out/a.txt', 'out/c.txt']],
  ['cp report\\ 1.txt my\\ copy.txt', ['my copy.txt']],
  ['scp a.txt host.test:/tmp/a.txt', []],
  ['echo hi > "$TMP/x.txt"', []],
  [`python3 -c "open('a.csv', 'w').write('x > y')"`, ['a.csv']],
  [
    `python3 - <<'EOF'\nif a > b:\n  Path("b.txt").write_text("x")\nopen('in.txt')\ndf.to_csv('c.csv')\nEOF\nls`,
    ['b.txt', 'c.csv'],
  ],
  ['cat > page.html <<EOF\n<p>a</p> > nothing\nEOF', ['page.html']],
  ['soffice --headless --convert-to pdf:writer_pdf_Export --outdir out "my letter.docx"', ['out/my letter.pdf']],
  ['soffice --convert-to "no format" a.docx', []],
  ['chrome --headless --screenshot=shot.png https://x.test', ['shot.png']],
  ['ffmpeg -i a.mov -vf scale=1:2 b.mp4', ['b.mp4']],
])('%s', (command, files) => {
  // The comparison includes order and duplicates, so a file found twice or too early fails the
  // row.
  expect(extractCommandOutputPathCandidates(command)).toEqual(files)
})

// Repetition exposes patterns that backtrack or scan ahead anew from each position, such as 40,000
// `<<a` openings whose end never comes.
test.each<[string, string]>([
  ['a long word', 'x'.repeat(200_000)],
  ['dots', `.${'a.'.repeat(100_000)}`],
  ['slashes', `${'/'.repeat(200_000)}a`],
  ['dashes', `soffice ${'-'.repeat(200_000)}\n=`],
  ['documents without an end', '<<a\n'.repeat(40_000)],
  ['arrows', '> a '.repeat(20_000)],
])('a command of %s is read at once', (_, text) => {
  const start = performance.now()
  extractCommandOutputPathCandidates(`program ${text}`)
  // Ten seconds is a coarse limit: it catches runaway growth, not small slowdowns.
  expect(performance.now() - start).toBeLessThan(10_000)
})
