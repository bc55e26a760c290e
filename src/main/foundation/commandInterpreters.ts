/** What they do lies in what they are given, and that can be another thing each time. */
const INTERPRETER =
  /^(?:(?:ba|da|z|k|a|fi|c|tc)?sh|pwsh|powershell|cmd|eval|source|\.|node(?:js)?|deno|bun|tsx|ts-node|python[\d.]*|pypy\d*|ruby|perl|php|lua(?:jit)?|[gmn]?awk|rscript|osascript|ssh)$/

/** What they do stands in a file of the project, unless they are given another. */
const RUNNER = /^(?:g?make|just|rake)$/
const OTHER_FILE = /^(?:-f|--(?:file|makefile|justfile|rakefile|eval)\b)/

/** Programs that run the rest of their words as a command. */
const WRAPPER =
  /^(?:env|sudo|doas|nice|ionice|nohup|setsid|stdbuf|time|timeout|command|builtin|exec|xargs|busybox|watch|parallel|uvx?|npx|bunx|pnpx|npm|pnpm|yarn|poetry|pipenv|rye|pdm|hatch|conda|mamba|nix|nix-shell|docker|podman|kubectl|bundle|dotenvx?|direnv|mise|asdf)$/

/** So much of a command is looked at; of a longer one nobody knows what else it runs. */
const MAX_COMMAND = 20_000

/**
 * Whether a command hands a text to a shell or to an interpreter. To allow such a command for good would allow every
 * program. Where it can't be told, it does.
 */
export function runsInterpreter(command: string): boolean {
  if (command.length > MAX_COMMAND) return true
  return command.split(/[|;&()`{}\n]|\$\(/).some((piece) => {
    const words = piece.split(/\s/).map(programName).filter(Boolean)
    const first = words.findIndex((word) => !/^(?:\w+=|!$|(?:if|then|else|elif|while|until|do)$)/.test(word))
    const isWrapped = WRAPPER.test(words[first] ?? '')
    if (RUNNER.test(words[first] ?? '') && words.some((word) => OTHER_FILE.test(word))) return true
    return (isWrapped ? words.slice(first) : words.slice(first, first + 1)).some((word) => INTERPRETER.test(word))
  })
}

const programName = (word: string) =>
  word
    .replace(/["'\\]/g, '')
    .slice(word.includes('=') ? 0 : word.replace(/["'\\]/g, '').lastIndexOf('/') + 1)
    .toLowerCase()
    .replace(/\.exe$/, '')
