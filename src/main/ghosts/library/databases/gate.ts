/** By its first word each statement is judged. What else stands in the text is refused when it is prepared. */
const ALLOWED_FIRST_WORDS = new Set([
  ...['SELECT', 'INSERT', 'UPDATE', 'DELETE', 'REPLACE', 'WITH', 'VALUES'],
  ...['CREATE', 'DROP', 'ALTER', 'REINDEX', 'ANALYZE'],
])

export type SqlGateAnswer = { readonly ok: true } | { readonly ok: false; readonly reason: string }

/** Nothing that leads to other files or changes how the database works. */
export function gateSqlStatement(sql: unknown): SqlGateAnswer {
  const refuse = (reason: string): SqlGateAnswer => ({ ok: false, reason })
  if (typeof sql !== 'string' || !sql.trim()) return refuse('sql 必须是非空字符串')
  let at = 0
  for (;;) {
    while (/\s/.test(sql.charAt(at))) at++
    if (sql.startsWith('--', at)) {
      const end = sql.indexOf('\n', at)
      at = end < 0 ? sql.length : end + 1
    } else if (sql.startsWith('/*', at)) {
      const end = sql.indexOf('*/', at + 2)
      if (end < 0) return refuse('未闭合的块注释')
      at = end + 2
    } else break
  }
  const start = at
  while (/[A-Za-z_]/.test(sql.charAt(at))) at++
  const word = sql.slice(start, at).toUpperCase()
  if (!word) return refuse('无法识别语句首词')
  if (ALLOWED_FIRST_WORDS.has(word)) return { ok: true }
  return refuse(`不允许的语句类型:${word.slice(0, 100)}(仅 DML/DDL 白名单;ATTACH/PRAGMA/VACUUM/事务语句一律拒绝)`)
}
