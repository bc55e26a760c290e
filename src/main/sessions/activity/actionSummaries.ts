import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import type { SessionPhase } from '@marnu/maker-shared/sessionActivity'

const OF_QUESTIONS: Readonly<Partial<Record<InteractionRequest['kind'], string>>> = {
  permission: '等待权限确认',
  ask_user_question: '等待用户回答',
  plan_review: '等待计划确认',
  plugin_setup: '等待插件配置',
  input_handoff: '等待代输入',
}

/** These sentences are a part of what linked devices are told: they stay the same in every language. */
export function safeSessionActionSummary(phase: SessionPhase, question?: InteractionRequest['kind']): string {
  if (phase === 'needs-interaction') return (question && OF_QUESTIONS[question]) ?? '等待用户确认'
  if (phase === 'completed') return '运行已正常结束'
  return phase === 'error' ? '运行出错' : '正在运行'
}
