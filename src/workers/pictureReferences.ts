import { parentPort, workerData } from 'node:worker_threads'
import { taskImageReferences } from '../main/media/answerPictures/pictureReferences'

parentPort?.postMessage((workerData as readonly string[]).map(taskImageReferences))
