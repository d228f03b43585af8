/** Of the engine: a page of a test is gone before its scripts have been worth compiling well. */
export const SHORT_LIFE = '--no-opt --no-maglev'
