/*
 * Draws the unfolded body of a tool call, choosing the form by what the call was. File changes are
 * shown as diffs and a plan as its list of steps, and each of these ends the matter early.
 * Otherwise the input comes first, then the output or a picture, then the agent's images, with the
 * produced files before or after them. Output has its own sequence of checks, from a cleared or
 * unread result down to the text itself, which is cut at first when it is long.
 */
import { extractPlanTodos } from '@marnu/maker-shared/plans'
import type { ToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { type ReactNode, useState } from 'react'
import { visibleText } from '../../../common/visibleText'
import {
  absolutePath,
  CodeLines,
  CopyButton,
  FileLink,
  Markdown,
  Picture,
  pictureFile,
  useMarkdownPlace,
} from '../../../markdown'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { documentPath, documentToolFailureHint } from '../model/documentTools'
import { toolCallDiffs } from '../model/fileDiffs'
import { isToldWhole } from '../model/phrases'
import { faultOf, readNumberedLines, readToolCall, resultText, type ToolCall } from '../model/toolCalls'
import { readableOutput } from '../model/toolOutput'
import { agentPicture } from '../model/toolPictures'
import { DiffView } from './DiffView'
import styles from './details.module.css'
import { PlanList } from './PlanList'
import { ProducedFiles } from './ProducedFiles'
import { useWholeResult } from './useWholeResult'

/** All that is known about a tool call: what it was given and what came back. */
export function ToolDetails({ call }: { readonly call: ToolCall }): ReactNode {
  const { sessionId, workingDir } = useMarkdownPlace()
  const { toolName, input, descriptor } = readToolCall(call.message)
  const diffs = toolCallDiffs(call)
  // With diffs the input is left out, since the diffs show what was changed. The output is added
  // only when the result is marked as an error.
  if (diffs.length) {
    return (
      <>
        {diffs.map((diff, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a patch can change a file twice
          <div key={index}>
            <FilePath
              path={diff.movePath ? `${diff.path} → ${diff.movePath}` : diff.path}
              target={diff.movePath ?? diff.path}
            />
            <DiffView diff={diff} />
          </div>
        ))}
        {call.result?.agentMeta?.isError === true && <Output call={call} />}
      </>
    )
  }
  const todos = extractPlanTodos(toolName, input)
  if (todos) return <PlanList todos={todos} />
  // An empty path stands for calls that are not about a file.
  const filePath = descriptor.kind === 'file' ? descriptor.filePath : ''
  // An agent that looks at a picture gets no text.
  const seen =
    call.result && resultText(call.result) === ''
      ? pictureFile(absolutePath(filePath, workingDir ?? ''), sessionId)
      : null
  // A failed call gets no list of produced files; false renders as nothing.
  const files = !faultOf(call) && <ProducedFiles call={call} />
  // For a document tool the file is the result itself and goes on top. For other calls, such as
  // commands, the files follow the output.
  const isDocument = documentPath(toolName, call.result?.content ?? '').length > 0
  return (
    <>
      {isDocument && files}
      <Input descriptor={descriptor} input={input} />
      {seen && !call.images.length ? (
        <Picture picture={seen} maxHeight={420} />
      ) : (
        // A complaint about a file is no part of it.
        <Output call={call} language={faultOf(call) ? '' : filePath.split('.').at(-1)} />
      )}
      {call.images.map((image) => {
        // An image for which no picture can be made is skipped.
        const picture = agentPicture(image, sessionId)
        return picture && <Picture key={image.clientId} picture={picture} maxHeight={420} />
      })}
      {!isDocument && files}
    </>
  )
}

function Input({
  descriptor,
  input,
}: {
  readonly descriptor: ToolDescriptor
  readonly input: Readonly<Record<string, unknown>>
}) {
  if (descriptor.kind === 'command') {
    // The line above says it already.
    if (isToldWhole(descriptor)) return null
    // The shown code passes through visibleText, while the copy button hands over the command
    // exactly as it was given.
    return (
      <div className={styles.block}>
        <pre data-selectable>
          <CodeLines code={visibleText(descriptor.command)} language="sh" />
        </pre>
        <CopyButton className={styles.copy} text={descriptor.command} />
      </div>
    )
  }
  if (descriptor.kind === 'agent') {
    // The input is untyped, so the prompt is checked to be a string before it is rendered.
    return typeof input.prompt === 'string' ? <Markdown text={input.prompt} /> : null
  }
  if (descriptor.kind === 'file') return <FilePath path={descriptor.filePath} target={descriptor.filePath} />
  // The line above says it already.
  if (descriptor.kind === 'search' || descriptor.kind === 'list') return null
  if (descriptor.kind === 'web') return <p className={styles.path}>{visibleText(descriptor.target)}</p>
  // Tools without a form of their own show their input as JSON, and an empty input shows nothing.
  if (!Object.keys(input).length) return null
  return (
    <div className={styles.block}>
      <pre data-selectable>
        <CodeLines code={visibleText(JSON.stringify(input, null, 2))} language="json" />
      </pre>
    </div>
  )
}

/**
 * The label and the link target differ for a moved file: the label reads "a.ts → b.ts" while the
 * link leads to b.ts.
 */
function FilePath({ path, target }: { readonly path: string; readonly target: string }) {
  const { workingDir } = useMarkdownPlace()
  return (
    <FileLink path={absolutePath(target, workingDir ?? '')} location={{ href: target }} className={styles.path}>
      {visibleText(path)}
    </FileLink>
  )
}

const FIRST_LINES = 40

function Output({ call, language = '' }: { readonly call: ToolCall; readonly language?: string }) {
  const t = useText()
  const [isWhole, setWhole] = useState(false)
  // Both hooks stand above the early returns below, so that they run at each render whatever the
  // state of the result.
  const { state, tryAgain } = useWholeResult(call)
  const result = resultText(call.result)
  // A result that is not a string stands for content that was cleared, of which the size is still
  // known. It is rounded up to whole kilobytes: 1500 bytes are told as 2.
  if (typeof result !== 'string') {
    const size = Math.ceil(result.originalBytes / 1024)
    return <p className={styles.note}>{t('chat.work.resultCleared', { size })}</p>
  }
  if (state === 'loading') return null
  if (state === 'failed') {
    return (
      <p role="alert" className={styles.note}>
        {t('chat.work.resultNotRead')}{' '}
        <Button size="small" variant="quiet" onClick={tryAgain}>
          {t('chat.error.retry')}
        </Button>
      </p>
    )
  }
  const { toolName } = readToolCall(call.message)
  // The file itself is shown above.
  if (documentPath(toolName, result).length) return null
  const hint = documentToolFailureHint(toolName, result)
  if (hint) return <p className={styles.note}>{hint}</p>
  const text = readableOutput(result)
  // An empty text is told as such once there is a result. Before that nothing is shown, as output
  // may still come.
  if (!text) return call.result ? <p className={styles.note}>{t('chat.work.noOutput')}</p> : null
  // Line numbers are looked for only when a language is given. If they are found, they are taken
  // out of the text and the first one is passed on to CodeLines.
  const numbered = language ? readNumberedLines(text) : undefined
  const lines = numbered?.lines ?? text.split('\n')
  // The margin spares a button that would reveal just a few lines: 50 lines are shown whole, 51
  // are cut to 40.
  const isLong = !isWhole && lines.length > FIRST_LINES * 1.25
  // The cut affects the display alone; the copy button takes all the lines.
  const shown = lines.slice(0, isLong ? FIRST_LINES : lines.length).join('\n')
  return (
    <div className={styles.block}>
      <pre data-selectable className={styles.output}>
        <CodeLines code={shown} language={language} firstLine={numbered?.first} />
      </pre>
      <CopyButton className={styles.copy} text={lines.join('\n')} />
      {isLong && (
        <Button size="small" variant="quiet" onClick={() => setWhole(true)}>
          {t('chat.showAllLines', { count: lines.length })}
        </Button>
      )}
    </div>
  )
}
