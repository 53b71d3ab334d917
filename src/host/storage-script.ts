import { installLocalSdk } from './local-sdk';

installLocalSdk();
