import { createSampler } from './engine/recorder/sampler';

// What the audio thread offers; the compiler's library knows only the page's side.
declare const sampleRate: number;
declare const registerProcessor: (name: string, processor: new () => unknown) => void;
declare const AudioWorkletProcessor: new () => { readonly port: MessagePort };

class MurvoPcm extends AudioWorkletProcessor {
  #wanted = true;
  readonly #sampler = createSampler(sampleRate, (frame) => this.port.postMessage(frame, [frame.buffer]));

  constructor() {
    super();
    this.port.onmessage = ({ data }) => {
      if (data === 'end') this.#wanted = false;
      if (data !== 'flush') return;
      this.#sampler.flush();
      this.port.postMessage('flushed');
    };
  }

  process(inputs: Float32Array[][]): boolean {
    const samples = inputs[0]?.[0];
    if (samples) this.#sampler.take(samples);
    return this.#wanted;
  }
}

registerProcessor('murvo-pcm', MurvoPcm);
