/*
 * Shows one skill in a dialog, as a form for a new skill or one of the app's, and as plain text
 * for any other. An existing skill is first read from the host by its folder, and until that
 * answer arrives there is neither form nor text. Two copies of the text are kept: the draft
 * follows the fields, the saved one stays as it was read, and comparing them decides whether
 * closing needs a question. Saving checks the draft here first and then lets the host decide,
 * whose refusal appears in the same dialog.
 */
import type { Skill, SkillDraft } from '@marnu/maker-shared/channels'
import { isSkillName, toSkillName } from '@marnu/maker-shared/skillNames'
import { type FormEvent, useEffect, useId, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { Dialog } from '../../ui/Dialog'
import { TextArea, TextField } from '../../ui/Field'
import { useDialogExit } from '../../ui/useDialogExit'
import { SkillUseFacts } from './SkillUseFacts'
import { describeRefusal } from './skillRefusals'
import styles from './skills.module.css'

interface SkillDialogProps {
  /** Missing: a new one is written. */
  readonly skill: Skill | undefined
  readonly onClosed: () => void
}

/**
 * Serves as both the saved text and the draft of a new skill, so closing an untouched form asks
 * nothing.
 */
const EMPTY: SkillDraft = { name: '', description: '', instructions: '' }
/**
 * The fields that are compared to find unsaved changes.
 */
const PARTS = ['name', 'description', 'instructions'] as const

/** Writes a skill or changes it. One that the app doesn't keep can only be read. */
export function SkillDialog({ skill, onClosed }: SkillDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const form = useId()
  // Undefined for an existing skill until it has been read, which also keeps the save button
  // disabled.
  const [saved, setSaved] = useState(skill ? undefined : EMPTY)
  const [draft, setDraft] = useState(saved)
  const [errors, setErrors] = useState<Partial<SkillDraft> & { readonly other?: string }>({})
  const [isSaving, setSaving] = useState(false)
  const isReadOnly = skill !== undefined && skill.origin !== 'app'
  const folder = skill?.folder

  // Depends on the folder's path and not on the skill object, so a newly read list with the same
  // folder doesn't overwrite what is being typed.
  useEffect(() => {
    if (!folder) return
    hostBridge.skills.read(folder).then(
      (found) => {
        setSaved(found)
        setDraft(found)
      },
      (error) => setErrors({ other: describeFailure(error) }),
    )
  }, [folder])

  const save = async (event: FormEvent) => {
    event.preventDefault()
    // The form can be submitted by keyboard as well, so a second submit during a save is stopped
    // here too.
    if (!draft || isSaving) return
    const missing = t('skills.missing')
    // A check that passes spreads false, which adds no key. With a valid name, a description of
    // blanks and some instructions, the result is just { description: missing }, and its one key
    // stops the save.
    const found = {
      ...(!isSkillName(draft.name) && { name: t('skills.failures.name') }),
      ...(!draft.description.trim() && { description: missing }),
      ...(!draft.instructions.trim() && { instructions: missing }),
    }
    // Set even when nothing was found, so that the messages of the last attempt disappear.
    setErrors(found)
    if (Object.keys(found).length) return
    setSaving(true)
    try {
      // An existing skill is addressed by the name that it had when the dialog opened, since the
      // draft may carry a new one.
      const result = await (skill ? hostBridge.skills.save(skill.name, draft) : hostBridge.skills.create(draft))
      // Returns with isSaving still set, so the button stays busy while the dialog closes.
      if (result.ok) return exit.close(onClosed)
      // A name that is taken is explained at its field, every other refusal beneath the form.
      const said = describeRefusal(t, result)
      setErrors(result.failure === 'taken' ? { name: said } : { other: said })
    } catch (error) {
      setErrors({ other: describeFailure(error) })
    }
    setSaving(false)
  }
  /** A click beside the dialog must not cost a long text. */
  const leave = async () => {
    // Compares the texts and not the objects: a word typed and deleted again counts as no change.
    // Before the skill has been read both sides are undefined, which is no change either. During a
    // save no question is asked.
    const isChanged = !isSaving && PARTS.some((part) => draft?.[part] !== saved?.[part])
    const question = {
      title: t('skills.discardQuestion'),
      description: t('skills.discardText'),
      confirmText: t('skills.discard'),
      destructive: true,
    }
    if (!isChanged || (await confirm(question))) exit.close(onClosed)
  }
  // Merges into the latest draft, and leaves it undefined as long as there is none.
  const change = (part: Partial<SkillDraft>) => setDraft((before) => before && { ...before, ...part })
  return (
    <Dialog
      exit={{ ...exit, close: () => void leave() }}
      title={skill ? skill.name : t('skills.writeTitle')}
      width={640}
      onDismissed={onClosed}
      actions={
        isReadOnly ? (
          <Button onClick={() => exit.close(onClosed)}>{t('skills.close')}</Button>
        ) : (
          <>
            <Button onClick={() => void leave()}>{t('skills.cancel')}</Button>
            <Button variant="primary" type="submit" form={form} disabled={!draft} busy={isSaving}>
              {t('skills.save')}
            </Button>
          </>
        )
      }
    >
      {draft && isReadOnly && (
        <div className={styles.form}>
          <p>{draft.description}</p>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
          <pre tabIndex={0} className={styles.text}>
            {draft.instructions}
          </pre>
        </div>
      )}
      {draft && !isReadOnly && (
        <form id={form} className={styles.form} onSubmit={save} noValidate>
          {skill && <SkillUseFacts name={skill.name} />}
          <TextField
            label={t('skills.name')}
            hint={t('skills.nameHint')}
            error={errors.name}
            value={draft.name}
            onValueChange={(name) => change({ name })}
            // One of which nothing can stay is left, and explained with the other errors.
            onBlur={() => change({ name: toSkillName(draft.name) || draft.name })}
          />
          <TextArea
            label={t('skills.description')}
            hint={t('skills.descriptionHint')}
            error={errors.description}
            rows={3}
            maxLength={1024}
            value={draft.description}
            onValueChange={(description) => change({ description })}
          />
          <TextArea
            label={t('skills.instructions')}
            hint={t('skills.instructionsHint')}
            error={errors.instructions}
            rows={12}
            value={draft.instructions}
            onValueChange={(instructions) => change({ instructions })}
          />
        </form>
      )}
      {errors.other && (
        <p role="alert" className={styles.error}>
          {errors.other}
        </p>
      )}
    </Dialog>
  )
}
