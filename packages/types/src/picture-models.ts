/** How their ids begin, since few providers say what their models are for. What also talks isn't among them. */
const FAMILIES =
  /^(dall-e|gpt-image|imagen|flux|stable-diffusion|stable-image|sdxl|sd3|recraft|ideogram|seedream|hidream|kolors|cogview|qwen-image|playground-v)/i

/** Whether a model makes pictures and nothing else, so that nobody can talk with it. */
export function makesOnlyPictures(modelId: string): boolean {
  // Routers put the maker before it.
  return FAMILIES.test(modelId.slice(modelId.lastIndexOf('/') + 1))
}

const OTHER_WORK = /(?:^|[-_/.])(?:embed|rerank|bge|gte|minilm|whisper|transcribe|tts|moderation|realtime)/i

/** Whether a model neither answers nor makes pictures, but compares texts, say, or writes down what it hears. */
export function isForOtherWork(modelId: string): boolean {
  return OTHER_WORK.test(modelId)
}
