/*
 * Runs taskImageReferences over each string in the worker data and answers once, in the same
 * order.
 */
import { workerData } from 'node:worker_threads'
import { answerOnce } from '../main/foundation/threads'
import { taskImageReferences } from '../main/media/answerPictures/pictureReferences'

void answerOnce(() => (workerData as readonly string[]).map(taskImageReferences))
