/** Asks over the bridge and never fails: a missing method, a failure and no answer are all null. */
export async function ask<Reply>(call: () => Promise<Reply>): Promise<Reply | null> {
  try {
    return (await call()) ?? null;
  } catch (failure) {
    console.warn('no answer over the bridge:', String(failure));
    return null;
  }
}
