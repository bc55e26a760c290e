/*
 * Draws a faint full circle and over it an arc whose length follows the progress.
 */
import styles from './plan.module.css'

interface PlanProgressRingProps {
  /** From 0 to 1. */
  readonly progress: number
  readonly size: number
  readonly strokeWidth?: number
}

/** How much of a plan is done, beside a text that says the same. */
export function PlanProgressRing({ progress, size, strokeWidth = 1.75 }: PlanProgressRingProps) {
  // Half of a stroke lies outside its radius, so the stroke width is taken off first: size 16 and
  // stroke 2 give radius 7, and the outer edge just touches the box.
  const radius = (size - strokeWidth) / 2
  // The dash is as long as the circle, and the offset hides the part not done: at 0.25 three
  // quarters are hidden.
  const length = 2 * Math.PI * radius
  const circle = { cx: size / 2, cy: size / 2, r: radius }
  return (
    <svg
      aria-hidden
      data-plan-progress-ring
      className={styles.ring}
      width={size}
      height={size}
      viewBox={`0 0 ${size} ${size}`}
      fill="none"
      stroke="currentColor"
      strokeWidth={strokeWidth}
    >
      <circle {...circle} opacity={0.45} />
      <circle
        {...circle}
        strokeLinecap={progress > 0 ? 'round' : 'butt'}
        strokeDasharray={length}
        strokeDashoffset={length * (1 - Math.min(Math.max(progress, 0), 1))}
        transform={`rotate(-90 ${size / 2} ${size / 2})`}
      />
    </svg>
  )
}
