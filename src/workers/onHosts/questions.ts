/*
 * Answers questions by name about the machine it runs on, such as its environment, home folder and
 * agent folders. The tables for both agents are merged with `environment` into one, in which
 * answerQuestion looks up the method and calls it with the arguments as they came.
 */
import os from 'node:os'
import path from 'node:path'
import { readFolder } from '../../main/agents/claude/folderPrograms'
import type { ClaudeHostQuestions } from '../../main/agents/claude/hostFolder'
import { trustInTerminal } from '../../main/agents/claude/terminalTrust'
import { TextsBelow } from '../../main/agents/claude/textsBelow'
import { readPiFolder } from '../../main/agents/pi/folder'
import type { PiHostQuestions } from '../../main/agents/pi/hostFolder'
import { makePiHome } from '../../main/agents/pi/hostHome'

/**
 * Entries without a value are dropped: { A: '1', B: undefined } becomes { A: '1' }.
 */
const definedIn = (env: NodeJS.ProcessEnv): Record<string, string> =>
  Object.fromEntries(Object.entries(env).flatMap(([name, value]) => (value === undefined ? [] : [[name, value]])))

/**
 * The mapped type makes the compiler demand an entry for every question of the interface.
 */
const claude: {
  readonly [Name in keyof ClaudeHostQuestions]: (args: Parameters<ClaudeHostQuestions[Name]>[0]) => unknown
} = {
  claudeFolder: ({ folder, added }) => readFolder(folder, os.homedir(), added),
  claudeTrust: ({ folder }) => trustInTerminal(definedIn(process.env), folder),
  // Message and call are independent: either, both or neither may be given, and what they add is
  // read from `found` at the end.
  claudeTextsBeside({ folder, message, call }) {
    const below = new TextsBelow(folder, os.homedir())
    if (message !== undefined) below.besideMessage(message)
    if (call) below.besideCall(call.input, call.cwd)
    return below.found
  },
}

/** Our program lies in a folder of its version, in that of all versions, in the private tree. */
const treeRoot = () => path.resolve(path.dirname(process.argv[1] ?? ''), '../..')

const pi: { readonly [Name in keyof PiHostQuestions]: (args: Parameters<PiHostQuestions[Name]>[0]) => unknown } = {
  piFolder: ({ folder }) => readPiFolder({ workingDir: folder, homes: { user: os.homedir() } }),
  // With the program at /t/versions/1/run.js, treeRoot gives /t, so the data lies in /t/pi-data,
  // outside the folder of any one version.
  piHome: (request) => makePiHome(path.join(treeRoot(), 'pi-data'), request, definedIn(process.env)),
}

/** What the app asks about the place where its agents work. */
const QUESTIONS: Readonly<Record<string, (args: never) => unknown>> = {
  ...claude,
  ...pi,
  /** What the user's programs find there. */
  environment: () => ({ env: definedIn(process.env), home: os.homedir() }),
}

export async function answerQuestion(method: string, args: unknown): Promise<unknown> {
  // Only own keys count, so an inherited name such as "toString" fails like any unknown question.
  const answer = Object.hasOwn(QUESTIONS, method) ? QUESTIONS[method] : undefined
  if (!answer) throw new Error('nobody knows this question here')
  return answer(args as never)
}
