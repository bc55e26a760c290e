/** What they do lies in what they are given, and that can be another thing each time. */
const INTERPRETER =
  /^(?:(?:ba|da|z|k|a|fi|c|tc)?sh|\$(?:shell|bash)|su|runuser|parallel|pwsh|powershell|cmd|eval|source|\.|node(?:js)?|deno|bun|tsx|ts-node|python[\d.]*|pypy\d*|ruby|perl|php|lua(?:jit)?|[gmn]?awk|rscript|osascript|ssh)$/

/** What they do stands in a file of the project, unless they are given another. */
const RUNNER = /^(?:g?make|just|rake)$/
const OTHER_FILE = /^(?:-f|--(?:file|makefile|justfile|rakefile|eval)\b)/

/** Programs that run the rest of their words as a command. */
const WRAPPER =
  /^(?:env|sudo|doas|nice|ionice|nohup|setsid|stdbuf|time|timeout|command|builtin|exec|xargs|busybox|watch|uvx?|npx|bunx|pnpx|npm|pnpm|yarn|poetry|pipenv|rye|pdm|hatch|conda|mamba|nix|nix-shell|docker|podman|kubectl|bundle|dotenvx?|direnv|mise|asdf)$/

/** A command of its own stands behind them, whatever the program is. */
const BEFORE_COMMAND = /^(?:--?exec(?:dir|-batch)?|-ok(?:dir)?|-[a-z]*c|--command)$/

/** So much of a command is looked at; of a longer one nobody knows what else it runs. */
const MAX_COMMAND = 20_000

/**
 * Whether a command hands a text to a shell or to an interpreter. To allow such a command for good would allow every
 * program. Where it can't be told, it does.
 */
export function runsInterpreter(command: string): boolean {
  if (command.length > MAX_COMMAND) return true
  const pieces = command.replace(/\$\{(\w+)\}/g, '$$$1').split(/[|;&()`{}\n]|\$\(/)
  return pieces.some((piece) => {
    const words = piece.split(/\s/).map(programName).filter(Boolean)
    const first = words.findIndex((word) => !/^(?:\w+=|!$|(?:if|then|else|elif|while|until|do)$)/.test(word))
    if (RUNNER.test(words[first] ?? '') && words.some((word) => OTHER_FILE.test(word))) return true
    // What a search has found is run itself.
    if (/^--?(?:exec|ok)/.test(words.at(-1) ?? '')) return true
    const lastInterpreter = words.findLastIndex((word) => INTERPRETER.test(word))
    return words.some((word, at) => {
      if (at !== first && !BEFORE_COMMAND.test(words[at - 1] ?? '')) return false
      // A variable can be any program.
      return word.startsWith('$') || INTERPRETER.test(word) || (WRAPPER.test(word) && at < lastInterpreter)
    })
  })
}

const programName = (word: string) =>
  word
    .replace(/["'\\]/g, '')
    .slice(word.includes('=') ? 0 : word.replace(/["'\\]/g, '').lastIndexOf('/') + 1)
    .toLowerCase()
    .replace(/\.exe$/, '')
