/*
 * Asks the one program described by the worker data and answers once.
 */
import { workerData } from 'node:worker_threads'
import { askProgramHere } from '../main/foundation/shortPrograms'
import { answerOnce } from '../main/foundation/threads'

void answerOnce(() => askProgramHere(workerData))
