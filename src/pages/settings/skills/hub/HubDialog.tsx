/*
 * Fetches the package of one skill by name and scope, shows its description, facts and contents,
 * and installs it by the hash that came with it. The effect fills either found or failure, and
 * until found is there the primary button stays disabled; for "open" that button is left out. A
 * first install may be refused because something is in its place, and then the user is asked
 * before a second try replaces it. Refusals and errors become text in the dialog, while success
 * closes it.
 */
import type { HubPackage, HubSkill } from '@marnu/maker-shared/channels'
import { ExternalLink } from 'lucide-react'
import { useEffect, useState } from 'react'
import { visibleText } from '../../../common/visibleText'
import { hostBridge } from '../../../host'
import { describeFailure, useText } from '../../../texts'
import { BusyNote } from '../../../ui/BusyNote'
import { Button } from '../../../ui/Button'
import { confirm } from '../../../ui/confirm'
import { Dialog } from '../../../ui/Dialog'
import { notices } from '../../../ui/notices'
import { useDialogExit } from '../../../ui/useDialogExit'
import { useReading } from '../../../ui/useReading'
import { SkillContents } from '../SkillContents'
import { describeRefusal } from '../skillRefusals'
import styles from '../skills.module.css'
import { HubFacts } from './HubFacts'
import { ReviewReport } from './ReviewReport'

export interface HubDialogProps {
  readonly skill: Pick<HubSkill, 'name' | 'scope'>
  /** "open": it is installed, and there is no later version. */
  readonly action: 'install' | 'update' | 'open'
  readonly onClosed: () => void
}

/** Shows what the latest version of a skill brings along, and installs just that. */
export function HubDialog({ skill: { name, scope }, action, onClosed }: HubDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const [found, setFound] = useState<HubPackage>()
  const [failure, setFailure] = useState<string>()
  const [isInstalling, setInstalling] = useState(false)

  useEffect(() => {
    // Belongs to this run of the effect alone. An answer that comes after closing, or after a
    // change of name or scope, finds it true and is dropped, so it can't show the package of
    // another skill.
    let isGone = false
    hostBridge.skillhub.info(name, scope).then(
      (answer) => {
        if (isGone) return
        if (answer.ok) setFound(answer)
        else setFailure(describeRefusal(t, answer))
      },
      (error) => !isGone && setFailure(describeFailure(error)),
    )
    return () => {
      isGone = true
    }
  }, [name, scope, t])

  // Gives back the result of the host, or undefined once the user has declined to replace. It
  // takes the hash from the package on display, so the second try names the same content as the
  // first.
  const install = async ({ sha256 }: HubPackage) => {
    const result = await hostBridge.skillhub.install(sha256, false)
    // Just "taken" and "changed-here" can be settled by a question. Success and the other refusals
    // go straight back to start.
    if (result.ok || (result.failure !== 'taken' && result.failure !== 'changed-here')) return result
    // The same refusal decides both texts: "changed-here" asks about an update over the user's own
    // changes, "taken" about replacing what has that name.
    const isChanged = result.failure === 'changed-here'
    const isConfirmed = await confirm({
      title: t(isChanged ? 'skills.updateQuestion' : 'skills.hub.replaceQuestion', { name }),
      description: t(isChanged ? 'skills.updateText' : 'skills.hub.replaceText'),
      confirmText: t('skills.replace'),
      destructive: true,
      mustBeRead: true,
    })
    // The second argument is true only here, after the user has confirmed.
    return isConfirmed ? hostBridge.skillhub.install(sha256, true) : undefined
  }
  const reading = useReading(found)
  const start = async () => {
    // A second click while the first install is under way, or while its question is open, does
    // nothing.
    if (!found || isInstalling) return
    setInstalling(true)
    setFailure(undefined)
    try {
      const result = await install(found)
      if (result?.ok) {
        notices.success(t('skills.hub.done', { name }))
        // Returning here skips the reset below, so the button stays busy while the dialog closes
        // and can't start another install.
        return exit.close(onClosed)
      }
      // Without a result the user has declined: that is no failure, so nothing is said and the
      // dialog stays open.
      if (result) setFailure(describeRefusal(t, result))
    } catch (error) {
      setFailure(describeFailure(error))
    }
    // Reached after a refusal, an error or a declined question, so that the user can try again.
    setInstalling(false)
  }
  const website = found?.skill.githubUrl
  return (
    <Dialog
      exit={exit}
      title={visibleText(found?.skill.displayName ?? name)}
      width={560}
      reading={reading}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>
            {t(action === 'open' ? 'skills.close' : 'skills.cancel')}
          </Button>
          {action !== 'open' && (
            <Button
              variant="primary"
              disabled={!found}
              busy={isInstalling}
              reading={reading}
              onClick={() => void start()}
            >
              {t(`skills.hub.${action}`)}
            </Button>
          )}
        </>
      }
    >
      {!found && !failure && <BusyNote>{t('skills.hub.fetching')}</BusyNote>}
      {found && (
        <div className={styles.form}>
          <div>
            <p>{visibleText(found.preview.description)}</p>
            <HubFacts skill={found.skill} />
          </div>
          {found.skill.isMine && found.skill.review && <ReviewReport skill={found.skill} />}
          {website && (
            <div>
              <Button
                variant="quiet"
                icon={<ExternalLink size={14} />}
                onClick={() => void hostBridge.openExternal(website)}
              >
                {t('skills.hub.website')}
              </Button>
            </div>
          )}
          <SkillContents preview={found.preview} />
        </div>
      )}
      {failure && (
        <p role="alert" className={styles.error}>
          {failure}
        </p>
      )}
    </Dialog>
  )
}
