import styles from './Spinner.module.css'

/** Without a label it is decoration beside a text that already says what goes on. */
export function Spinner({ size = 16, label }: { readonly size?: number; readonly label?: string }) {
  return (
    // biome-ignore lint/a11y/noSvgWithoutTitle: a title would show as a tooltip.
    <svg
      className={styles.spinner}
      width={size}
      height={size}
      viewBox="0 0 16 16"
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
    >
      <circle cx="8" cy="8" r="6.5" fill="none" stroke="currentColor" strokeWidth="1.75" opacity="0.22" />
      <path
        d="M8 1.5a6.5 6.5 0 0 1 6.5 6.5"
        fill="none"
        stroke="currentColor"
        strokeWidth="1.75"
        strokeLinecap="round"
      />
    </svg>
  )
}
