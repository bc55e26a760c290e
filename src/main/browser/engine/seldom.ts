/** Tells at most once in this time. What comes meanwhile gives way to what follows it; the last is always told. */
export function seldom<T>(pauseMs: number, tell: (news: T) => void): (news: T) => void {
  let isResting = false
  let next: { readonly news: T } | undefined
  const say = (news: T) => {
    isResting = true
    tell(news)
    setTimeout(() => {
      isResting = false
      const late = next
      next = undefined
      if (late) say(late.news)
    }, pauseMs).unref()
  }
  return (news) => {
    if (isResting) next = { news }
    else say(news)
  }
}
