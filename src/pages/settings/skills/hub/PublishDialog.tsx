/*
 * Has the host prepare a skill for publishing, lets the user edit the request, and sends it. The
 * effect sets found, which is what the host read and is only shown, and draft, which starts from
 * it and is what publish sends. The fields write to the draft through change. A skill that is
 * already published gets a field for the changelog, while a new one gets visibility, categories
 * and, where they apply, departments. Refusals and errors leave the form and its draft as they
 * are, so the user can correct them and submit again.
 */
import type { HubCategory, HubIdentity, PublishRequest, SkillPublication } from '@marnu/maker-shared/channels'
import { type FormEvent, useEffect, useId, useState } from 'react'
import { useHostAnswer } from '../../../common/useHostAnswer'
import { visibleText } from '../../../common/visibleText'
import { hostBridge } from '../../../host'
import { describeFailure, useText } from '../../../texts'
import { BusyNote } from '../../../ui/BusyNote'
import { Button } from '../../../ui/Button'
import { Checkbox } from '../../../ui/Checkbox'
import { Dialog } from '../../../ui/Dialog'
import { Field, TextArea, TextField } from '../../../ui/Field'
import { notices } from '../../../ui/notices'
import { Select } from '../../../ui/Select'
import { useDialogExit } from '../../../ui/useDialogExit'
import { SkillContents } from '../SkillContents'
import { describeRefusal } from '../skillRefusals'
import styles from '../skills.module.css'

interface PublishDialogProps {
  readonly name: string
  /**
   * Has to stay the same object while the dialog is open: the effect depends on it, and a new one
   * would prepare again and replace what the user has typed.
   */
  readonly identity: HubIdentity
  readonly onPublished: () => void
  readonly onClosed: () => void
}

/**
 * Stands outside the component so that the hook below gets the same function at each render.
 */
const listCategories = () => hostBridge.skillhub.listCategories('market')

/** Shows what would go out of a skill, and publishes just that. */
export function PublishDialog({ name, identity, onPublished, onClosed }: PublishDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  // The submit button is among the actions of the dialog and not inside the form, so this id is
  // what ties the two together.
  const form = useId()
  const [found, setFound] = useState<SkillPublication>()
  // Undefined until the preparation has succeeded, which keeps the form hidden and the button
  // disabled.
  const [draft, setDraft] = useState<PublishRequest>()
  const [failure, setFailure] = useState<string>()
  const [isPublishing, setPublishing] = useState(false)
  // Empty until the host has answered, and Choices shows nothing for an empty list, so the form
  // can be used without them.
  const { answer: categories = [] } = useHostAnswer(listCategories)

  useEffect(() => {
    // Marks this run as over once the dialog is gone or its props have changed, so that a late
    // answer can't overwrite the draft of a newer run.
    let isGone = false
    hostBridge.skillhub.preparePublishing(name).then(
      (answer) => {
        if (isGone) return
        // A refused preparation sets neither found nor draft: the dialog shows just the reason and
        // can only be closed.
        if (!answer.ok) return setFailure(describeRefusal(t, answer))
        setFound(answer)
        setDraft(beginDraft(name, answer, identity))
      },
      (error) => !isGone && setFailure(describeFailure(error)),
    )
    return () => {
      isGone = true
    }
  }, [name, identity, t])

  const publish = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault()
    // Enter in a field submits too, so a busy button alone wouldn't rule out a second request.
    if (!draft || isPublishing) return
    setPublishing(true)
    setFailure(undefined)
    try {
      const result = await hostBridge.skillhub.publish(draft)
      if (result.ok) {
        notices.success(t('skills.publish.done', { name }))
        // Told as soon as the host has accepted, before closing starts, whereas onClosed is left
        // to the exit of the dialog.
        onPublished()
        // The return passes over the reset below, so the button stays busy until the dialog is
        // gone.
        return exit.close(onClosed)
      }
      setFailure(describeRefusal(t, result))
    } catch (error) {
      setFailure(describeFailure(error))
    }
    setPublishing(false)
  }
  // Works on the latest draft and not on that of the render, so two changes in a row both survive:
  // { version } followed by { displayName } leaves both set. Before there is a draft it does
  // nothing.
  const change = (part: Partial<PublishRequest>) => setDraft((before) => before && { ...before, ...part })
  return (
    <Dialog
      exit={exit}
      title={t('skills.publish.title', { name })}
      width={560}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('skills.cancel')}</Button>
          <Button variant="primary" type="submit" form={form} disabled={!draft} busy={isPublishing}>
            {t('skills.publish.do')}
          </Button>
        </>
      }
    >
      {!found && !failure && <BusyNote>{t('skills.hub.reading')}</BusyNote>}
      {found && draft && (
        <form id={form} className={styles.form} onSubmit={publish} noValidate>
          <p>
            {t(`skills.publish.differences.${found.difference}`, {
              version: visibleText(found.published?.latestVersion ?? ''),
            })}
          </p>
          <TextField
            label={t('skills.publish.version')}
            value={draft.version}
            onValueChange={(version) => change({ version })}
          />
          <TextField
            label={t('skills.publish.displayName')}
            value={draft.displayName}
            onValueChange={(displayName) => change({ displayName })}
          />
          <TextArea
            label={t('skills.description')}
            rows={2}
            maxLength={1024}
            value={draft.description}
            onValueChange={(description) => change({ description })}
          />
          {found.published ? (
            <TextArea
              label={t('skills.publish.changelog')}
              rows={2}
              maxLength={4000}
              value={draft.changelog}
              onValueChange={(changelog) => change({ changelog })}
            />
          ) : (
            <>
              <Field label={t('skills.publish.visibility')}>
                {(attributes) => (
                  <Select
                    {...attributes}
                    value={draft.visibility}
                    onValueChange={(visibility) => change({ visibility })}
                    options={identity.visibilities.map((value) => ({
                      value,
                      label: t(`skills.publish.visibilities.${value}`),
                    }))}
                  />
                )}
              </Field>
              {draft.visibility === 'DEPARTMENT_SCOPED' && (
                <Choices
                  label={t('skills.publish.departments')}
                  all={identity.departments}
                  chosen={draft.departments}
                  onChange={(departments) => change({ departments })}
                />
              )}
              <Choices
                label={t('skills.publish.categories')}
                all={categories}
                chosen={draft.categories}
                onChange={(chosen) => change({ categories: chosen })}
              />
            </>
          )}
          {found.leftOut.length > 0 && (
            <p>{t('skills.publish.leftOut', { files: found.leftOut.map(visibleText).join(', ') })}</p>
          )}
          <SkillContents preview={found.preview} isOpen />
        </form>
      )}
      {failure && (
        <p role="alert" className={styles.error}>
          {failure}
        </p>
      )}
    </Dialog>
  )
}

/**
 * Builds the first request from what the host has prepared. The value of seen goes back to the
 * host as it came, since no field changes it; it ties the request to what was read for this
 * dialog.
 */
function beginDraft(
  name: string,
  { seen, nextVersion: version, published, preview }: SkillPublication,
  { visibilities }: HubIdentity,
): PublishRequest {
  // What is already published goes before what is found here. A published description that is
  // empty gives way to that of the preview, while a display name gives way to the plain name only
  // when it is missing.
  return {
    ...{ name, seen, version, changelog: '', categories: [], departments: [] },
    displayName: published?.displayName ?? name,
    description: published?.description || preview.description,
    // The narrower one: nothing is shown to everybody by mistake.
    visibility: visibilities.at(-1) ?? 'PRIVATE',
  }
}

interface ChoicesProps {
  readonly label: string
  readonly all: readonly HubCategory[]
  readonly chosen: readonly string[]
  readonly onChange: (chosen: readonly string[]) => void
}

/**
 * Holds no state of its own: each tick hands the whole new list to onChange. With a and b chosen,
 * ticking c gives a, b, c, and unticking a after that gives b, c.
 */
function Choices({ label, all, chosen, onChange }: ChoicesProps) {
  // Avoids a group with a legend and nothing in it.
  if (!all.length) return null
  return (
    <fieldset className={styles.choices}>
      <legend>{label}</legend>
      {all.map(({ id, name }) => (
        <Checkbox
          key={id}
          label={visibleText(name)}
          checked={chosen.includes(id)}
          onCheckedChange={(isOn) => onChange(isOn ? [...chosen, id] : chosen.filter((one) => one !== id))}
        />
      ))}
    </fieldset>
  )
}
