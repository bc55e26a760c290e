import { textOf } from '@marnu/maker-shared/records'
import type { Locator } from 'playwright-core'
import { errorText } from '../../foundation/errorCode'
import type { Artifact, Artifacts } from './artifacts'
import { bounded } from './numbers'
import { PageRefusal } from './refusal'
import type { Tab } from './tab'
import { findTarget, translateLocatorError } from './targets'

const ARM_MS = 120_000
const MAX_ARM_MS = 300_000

type Fields = Readonly<Record<string, unknown>>

/** Gives files to a field, or to whatever opens the choice of files. The host has looked whether they may be given. */
export async function putFiles(
  { page }: Tab,
  element: Locator,
  paths: readonly string[],
  how: { readonly timeout: number; readonly signal?: AbortSignal },
): Promise<void> {
  try {
    await element.setInputFiles([...paths], how)
  } catch (error) {
    if (!/not an HTMLInputElement|not an input|input\[type=file\]/i.test(errorText(error))) throw error
    const [chooser] = await Promise.all([page.waitForEvent('filechooser', how), element.click(how)])
    await chooser.setFiles([...paths], { timeout: how.timeout })
  }
}

/** The field as the action "upload" names it. */
export function fileField({ inputRef, element }: Fields): { readonly ref: string } | { readonly selector: string } {
  const [ref, css] = [textOf(inputRef), textOf(element)]
  if (ref && css) throw new PageRefusal('inputRef and element are mutually exclusive', { status: 400 })
  if (ref) return { ref }
  if (css) return { selector: `css=${css} >> nth=0` }
  throw new PageRefusal('inputRef or element is required', { status: 400 })
}

/** Answers the next choice of files that the page opens. A later order takes the place of this one. */
export function armFileChooser(tab: Tab, paths: readonly string[], timeoutMs: unknown): void {
  const order = ++tab.armedFiles
  const answer = async () => {
    const chooser = await tab.page.waitForEvent('filechooser', { timeout: bounded(timeoutMs, 1, MAX_ARM_MS, ARM_MS) })
    if (order === tab.armedFiles && paths.length) await chooser.setFiles([...paths])
  }
  answer().catch(() => {}) // the page has opened none
}

/** Clicks something and answers with the file that the page gives for it. */
export async function clickAndDownload(tab: Tab, artifacts: Artifacts, request: Fields): Promise<Artifact> {
  const timeout = bounded(request.timeoutMs, 500, MAX_ARM_MS, ARM_MS)
  const { element, label } = findTarget(tab, 'download', request)
  const order = artifacts.expect(tab.page, timeout)
  try {
    await element.click({ timeout: Math.min(timeout, 10_000) }).catch((error) => {
      throw translateLocatorError(error, label)
    })
    return await order.file
  } finally {
    order.cancel()
  }
}
