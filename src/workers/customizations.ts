import { workerData } from 'node:worker_threads'
import { performTask } from '../main/agents/customizations/customizationTasks'
import { answerOnce } from '../main/foundation/threads'

void answerOnce(() => performTask(workerData))
