import unseen from '../../../ui/unseen.module.css'

/** Who speaks, for those who go from heading to heading. As it has no text, it is neither copied nor found. */
export const SpeakerHeading = ({ name }: { readonly name: string }) => (
  // biome-ignore lint/a11y/useHeadingContent: its name is all that it has to say
  <h2 aria-label={name} className={unseen.unseen} />
)
