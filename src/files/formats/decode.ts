export { decodeAudioFile } from '../decode-file';
