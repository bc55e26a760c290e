/*
 * Lists what a pi package brings along and lets the user approve it while it is waiting. The
 * approval names the fingerprint of the contents on display, so it stands for what was shown and
 * not for the package in general. On success the dialog closes through its exit; on a refusal the
 * package is looked up again and handed to the parent, which passes the newer state back in as
 * `found`. Texts that come from the package go through `visibleText` before they are shown.
 */
import type { PiExtension, PiInstructions, PiPackage } from '@marnu/maker-shared/channels'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { showInFolder } from '../../common/showInFolder'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { notices } from '../../ui/notices'
import { useDialogExit } from '../../ui/useDialogExit'
import { useReading } from '../../ui/useReading'
import { describePiPackageFailure } from './describePiPackageFailure'
import { PiRuntimeRequirementNotice } from './PiRuntimeRequirementNotice'
import styles from './piPackages.module.css'

interface PackageDialogProps {
  readonly found: PiPackage
  /** It is not what was shown any more. */
  readonly onChanged: (found: PiPackage) => void
  readonly onClosed: () => void
}

/** What a package contains. One that waits for it can be approved here, and nowhere else. */
export function PackageDialog({ found, onChanged, onClosed }: PackageDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const [error, setError] = useState<string>()
  const [isBusy, setIsBusy] = useState(false)
  const { id, fingerprint, folder, approval, contents, requirements } = found
  const name = visibleText(found.name)
  // The id stays the same when `onChanged` brings other contents, so the fingerprint is what marks
  // a new text to read. Dialog and approve button share this one object.
  const reading = useReading(fingerprint)
  // Both a first approval and a renewed one after a change count as waiting. For any other state
  // the dialog just shows the contents, without the approve button.
  const isWaiting = approval === 'needed' || approval === 'changed'

  // A ref, because an approval still running holds the functions of an older render and would see
  // an outdated state value.
  const isOpen = useRef(false)
  useEffect(() => {
    // Follows the exit and not just the unmounting: once closing has begun, problems go to a
    // notice, as an error inside the dialog would hardly be seen.
    isOpen.current = exit.open
    return () => {
      isOpen.current = false
    }
  }, [exit.open])
  /** The scripts of a package can outlast the dialog. */
  const tellProblem = (text: string) => {
    if (isOpen.current) setError(text)
    else notices.error(`${name}: ${text}`)
  }

  const approve = async () => {
    setError(undefined)
    setIsBusy(true)
    try {
      // Id and fingerprint are those of the render in which the button was pressed, thus of the
      // contents the user had in view.
      const result = await hostBridge.piPackages.approve(id, fingerprint)
      if (result.ok) {
        notices.success(t('settings.piPackages.approved', { name }))
        exit.close(onClosed)
      } else {
        tellProblem(describePiPackageFailure(t, result))
        // Somebody has written to it, or its own scripts have.
        const now = (await hostBridge.piPackages.list()).find((other) => other.id === id)
        // A package that has been removed meanwhile is not in the list, and the dialog then keeps
        // showing what it had.
        if (now) onChanged(now)
      }
    } catch (failure) {
      tellProblem(describeFailure(failure))
    }
    setIsBusy(false)
  }
  // While the package waits, title and description ask for the approval; otherwise they are its
  // own name and description. An error stands at the end of the contents and not in place of them.
  return (
    <Dialog
      exit={exit}
      title={isWaiting ? t('settings.piPackages.approveTitle', { name }) : name}
      description={
        isWaiting ? t('settings.piPackages.approveText') : found.description && visibleText(found.description)
      }
      width={560}
      reading={reading}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => void showInFolder(folder, 'settings.piPackages.showFailed')}>
            {t('settings.piPackages.showFiles')}
          </Button>
          {isWaiting && (
            <Button variant="primary" busy={isBusy} reading={reading} onClick={() => void approve()}>
              {t(isBusy ? 'settings.piPackages.approving' : 'settings.piPackages.approve')}
            </Button>
          )}
        </>
      }
    >
      <div className={styles.contents}>
        <p className={styles.origin} data-selectable>
          {visibleText([found.source, found.version].filter(Boolean).join(' · '))}
        </p>
        <PiRuntimeRequirementNotice requirements={requirements} />
        <Part title={t('settings.piPackages.extensions')}>{contents.extensions.map(toExtension)}</Part>
        <Part title={t('settings.piPackages.scripts')}>
          {contents.scripts.map(({ packageName, command }) => (
            <li key={`${packageName} ${command}`}>
              {visibleText(packageName)}
              <pre data-selectable>{visibleText(command)}</pre>
            </li>
          ))}
        </Part>
        <Part title={t('settings.piPackages.skills')}>{contents.skills.map(toInstructions)}</Part>
        <Part title={t('settings.piPackages.prompts')}>{contents.prompts.map(toInstructions)}</Part>
        {error && (
          <p role="alert" className={styles.error}>
            {error}
          </p>
        )}
      </div>
    </Dialog>
  )
}

function Part({ title, children }: { readonly title: string; readonly children: readonly ReactNode[] }) {
  // The expression between the tags arrives as the array itself, so its length is the number of
  // entries. Without entries the heading is left out too.
  if (!children.length) return null
  return (
    <section>
      <h3>{title}</h3>
      <ul>{children}</ul>
    </section>
  )
}

/**
 * The index is part of the key, as nothing here rules out two entries with the same name.
 */
const toInstructions = ({ name, description }: PiInstructions, index: number) => (
  <li key={`${index} ${name}`}>
    {visibleText(name)}
    {description && <p>{visibleText(description)}</p>}
  </li>
)
/**
 * Sets the key where the list is built, since React does not hand it to the component. Within one
 * package the file tells the extensions apart.
 */
const toExtension = (extension: PiExtension) => <Extension key={extension.file} extension={extension} />

function Extension({ extension }: { readonly extension: PiExtension }) {
  const t = useText()
  const { file, tools, commands, usesTerminal } = extension
  // Joins first and cleans the whole afterwards. Commands get their slash before that, so `a` and
  // `b` are shown as `/a, /b`.
  const names = (some: readonly string[]) => visibleText(some.join(', '))
  return (
    <li>
      {visibleText(file)}
      {tools.length > 0 && <p>{t('settings.piPackages.tools', { names: names(tools) })}</p>}
      {commands.length > 0 && (
        <p>{t('settings.piPackages.commands', { names: names(commands.map((command) => `/${command}`)) })}</p>
      )}
      {usesTerminal && <p>{t('settings.piPackages.usesTerminal')}</p>}
    </li>
  )
}
